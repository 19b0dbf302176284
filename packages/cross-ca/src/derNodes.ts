/** One element of a DER text: its tag and its bytes, head included. */
type DerNode = { readonly tag: number; readonly bytes: Uint8Array };

const constructedVersion = 0xa0;

/** The elements inside an element, in their order. */
function childrenOf(node: Uint8Array): readonly DerNode[] {
  const nodes: DerNode[] = [];
  const { start, end } = extentOf(node, 0);
  for (let at = start; at < end;) {
    const child = extentOf(node, at);
    nodes.push({ tag: node[at] ?? 0, bytes: node.subarray(at, child.end) });
    at = child.end;
  }
  return nodes;
}

/** Where the content of the element at `at` lies. A long form gives the number of length bytes first. */
function extentOf(der: Uint8Array, at: number): { readonly start: number; readonly end: number } {
  const short = der[at + 1] ?? 0;
  const lengthBytes = short < 0x80 ? 0 : short & 0x7f;
  const start = at + 2 + lengthBytes;
  const length = lengthBytes === 0 ? short : der.subarray(at + 2, start).reduce((sum, byte) => sum * 256 + byte, 0);
  return { start, end: start + length };
}

export type CertificateNodes = Readonly<Record<"serial" | "issuer" | "valid" | "subject", DerNode | undefined>>;

/** Certificates of the first version have no version field. */
export function certificateNodes(der: Uint8Array): CertificateNodes {
  const body = childrenOf(childrenOf(der)[0]?.bytes ?? der);
  const [serial, , issuer, valid, subject] = body[0]?.tag === constructedVersion ? body.slice(1) : body;
  return { serial, issuer, valid, subject };
}
