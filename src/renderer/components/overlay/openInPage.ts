import { createVNode, h, mergeProps, render, shallowReactive, type App, type Component } from "vue";

/** The props of a component, as its template would give them. */
export type PropsOf<C extends Component> = C extends new (...args: never[]) => { $props: infer Props } ? Props : object;

export type Opened = {
  readonly close: () => void;
  /** When it is gone, whoever closed it. */
  readonly closed: Promise<void>;
};

/** Shows a component beside those of the page, with the page's store, router and texts, until it emits "close". */
export type OpenInPage = <C extends Component>(component: C, props: PropsOf<C>) => Opened;

export function createOpenInPage(app: App): OpenInPage {
  const shown = shallowReactive(new Map<number, { readonly component: Component; readonly props: object }>());
  let count = 0;

  const page = createVNode(() => [...shown].map(([key, { component, props }]) => h(component, { ...props, key })));
  page.appContext = app._context;
  // Whatever lies above a page moves itself to the body.
  const place = document.createElement("div");
  render(page, place);
  app.onUnmount(() => render(null, place));

  return (component, props) => {
    const key = count++;
    let close = (): void => {};
    const closed = new Promise<void>((resolve) => {
      close = () => {
        shown.delete(key);
        resolve();
      };
    });
    shown.set(key, { component, props: mergeProps(props as Record<string, unknown>, { onClose: close }) });
    return { close, closed };
  };
}
