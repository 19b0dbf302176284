import { getCurrentInstance, inject, type InjectionKey } from "vue";

/** What all components of a page share, and outlives each of them. The first one that asks for it makes it. */
export function useForPage<Value>(key: InjectionKey<Value>, create: () => Value): Value {
  const known = inject(key, undefined);
  if (known !== undefined) return known;
  const created = create();
  getCurrentInstance()?.appContext.app.provide(key, created);
  return created;
}
