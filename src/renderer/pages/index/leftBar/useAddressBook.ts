import { usePlatform } from "@/renderer/platform/platform";
import { useStore } from "@/renderer/platform/useStore";

/** The window with the company's directory. Where that is kept by the drive itself, administrators get one that can change it. */
export function useAddressBook() {
  const { Logic } = usePlatform();
  const store = useStore();

  async function toggleContact(target: { readonly userId?: string } = {}): Promise<void> {
    const { admin, isDiskcorp: is_diskcorp } = store.state.contact;
    const size = { width: 900, minWidth: 800, minHeight: 500 };
    const option = target.userId ?? {};
    if (admin && is_diskcorp) await Logic.openWindow("contactAdmin.html", { ...size, height: 810, is_diskcorp, option });
    else if (admin) await Logic.openWindow("contact.html", { ...size, height: 600, admin: true, is_diskcorp });
    else await Logic.openWindow("contact.html", { ...size, height: 600, option, admin: false, is_diskcorp });
  }
  return { toggleContact };
}
