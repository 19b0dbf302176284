import { readonly, shallowRef, watch, type Ref } from "vue";

/** Whether the element has come near the view: what is dear to make can wait for it. It stays so. */
export function useNearView(place: Readonly<Ref<HTMLElement | null>>, isNearAtFirst = false): Readonly<Ref<boolean>> {
  const isNear = shallowRef(isNearAtFirst);
  watch(place, (element, _before, onCleanup) => {
    if (!element || isNear.value) return;
    const nearView = new IntersectionObserver(
      ([seen]) => {
        if (!seen?.isIntersecting) return;
        isNear.value = true;
        nearView.disconnect();
      },
      { scrollMargin: "300px" },
    );
    nearView.observe(element);
    onCleanup(() => nearView.disconnect());
  });
  return readonly(isNear);
}
