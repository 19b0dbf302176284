import { mkdtempSync, readdirSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { Readable } from "node:stream";
import { afterAll, beforeAll, beforeEach, expect, test } from "vitest";
import { SignedPackages } from "@/common/node/SignedPackages";
import type { UpdateService } from "@/common/updateService";
import { updatePaths } from "@/common/wire/updateFeed";
import { UpdateServer, type Offer } from "../../../standins/updates/UpdateServer";

const server = new UpdateServer();
let service: UpdateService;
let folder: string;
beforeAll(async () => void (service = await server.listen(0, "")));
afterAll(() => server.close());
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "nb-packages-"));
  return () => rmSync(folder, { recursive: true });
});

async function fetchFull(offer?: Partial<Offer>, kind: "full" | "hot" = "full"): Promise<string | undefined> {
  if (offer) server.offer({ kind: "full", version: "9.0", content: Buffer.alloc(100_000, "new"), ...offer });
  const request = async ({ url }: { readonly url: string }) => {
    const { status, headers, body } = await fetch(url);
    return { statusCode: status, headers: Object.fromEntries(headers), body: body ?? Readable.from([]) };
  };
  const packages = new SignedPackages(request, service.publicKey, folder);
  const update = await packages.find(service.address + updatePaths.fullFeed, kind);
  return update && packages.download(update);
}

test("a package of the maker's gets its name once it is whole", async () => {
  expect(await fetchFull()).toBeUndefined();
  const file = await fetchFull({});
  expect(readFileSync(file!, "latin1")).toBe("new".repeat(33_334).slice(0, 100_000));
});

test("a refusal keeps no connection", async () => {
  const body = Readable.from(["later"]);
  const packages = new SignedPackages(async () => ({ statusCode: 503, headers: {}, body }), service.publicKey, folder);
  await expect(packages.find("https://updates.example/", "hot")).rejects.toThrow("503");
  await expect.poll(() => body.destroyed).toBe(true);
});

const refused: Array<{ name: string; offer: Partial<Offer>; kind?: "hot" }> = [
  { name: "signed by a stranger", offer: { damage: "signature" } },
  { name: "cut short", offer: { damage: "cut" } },
  { name: "of another kind", offer: {}, kind: "hot" },
  { name: "with a version that leads out of its folder", offer: { version: "../9" } },
];
test.each(refused)("a package that is $name changes nothing", async ({ offer, kind }) => {
  await expect(fetchFull(offer, kind)).rejects.toThrow();
  expect(readdirSync(folder)).toEqual([]);
});
