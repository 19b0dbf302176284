import type { ContactTarget } from "@/renderer/pages/contact/ContactIndex.vue";
import { usePlatform } from "@/renderer/platform/platform";
import { useStore } from "@/renderer/platform/useStore";

/** The window with the company's directory. Where that is kept by the drive itself, administrators get one that can change it. */
export function useAddressBook() {
  const { Logic } = usePlatform();
  const store = useStore();

  async function toggleContact(option: ContactTarget = {}): Promise<void> {
    const { admin, isDiskcorp: is_diskcorp } = store.state.contact;
    const window = { width: 900, minWidth: 800, minHeight: 500, is_diskcorp, option };
    if (admin && is_diskcorp) await Logic.openWindow("contactAdmin.html", { ...window, height: 810 });
    else await Logic.openWindow("contact.html", { ...window, height: 600, admin: Boolean(admin) });
  }
  return { toggleContact };
}
