import { createClient, type XClient, type XScreen } from "x11";

type Opened = { readonly client: XClient; readonly screen: readonly XScreen[] };

export async function openXClient(options: Parameters<typeof createClient>[0]): Promise<Opened> {
  const opened = await new Promise<Opened>((resolve, reject) => {
    createClient(options, (error, answer) => (error ? reject(error) : resolve(answer)));
  });
  // The package keeps the numbers of all names in one table, but each display has its own.
  opened.client.atoms = { ...opened.client.atoms };
  return opened;
}
