import { ownOrigin } from "@/common/ownOrigin";

/** The program's own pages reach other servers by way of their own; all others ask by their own scheme. */
function addressOf(domain: string): string {
  if (location.origin === ownOrigin) return `/~/${domain}/cargon_handler/`;
  return `${location.protocol.startsWith("http") ? "" : "https:"}//${domain}/cargon_handler/`;
}

/** Answers the reply's bytes. `onProgress` hears which part of the message is through, from 0 to 1. */
export function postBlock(
  domain: string,
  message: Uint8Array<ArrayBuffer>,
  md5: string,
  onProgress: (share: number) => void,
): Promise<Uint8Array> {
  return new Promise((done, fail) => {
    const request = new XMLHttpRequest();
    request.open("POST", addressOf(domain));
    request.responseType = "arraybuffer";
    request.setRequestHeader("DATA-MD5", md5);
    request.setRequestHeader("content-type", "application/octet-stream");
    request.setRequestHeader("Cache-Control", "no-cache");
    request.upload.onprogress = ({ loaded, total }) => onProgress(total === 0 ? 1 : loaded / total);
    request.onload = () => {
      if (request.status === 200) return done(new Uint8Array(request.response as ArrayBuffer));
      const code = request.getResponseHeader("User-ReturnCode");
      return fail(new Error(code === null ? `http,${request.status}` : `CargonError,${code}`));
    };
    request.onerror = () => fail(new Error(`http,${request.status}`));
    request.send(message);
  });
}
