import { outsideAddress } from "@/common/outsideAddress";
import { startPage } from "@/renderer/startPage";

// Waits until the shell says which outside page the window is for.
const { platform } = await startPage({ render: () => null });
platform.EventsCenter.schemaOpen("on", (_event, url) => {
  const address = outsideAddress(url);
  if (address) location.replace(address);
});
