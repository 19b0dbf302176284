import { createVNode, h, render, shallowReactive, type App, type Component } from "vue";

/** The props of a component, as its template would give them. */
export type PropsOf<C extends Component> = C extends new (...args: never[]) => { $props: infer Props } ? Props & object : object;

export type Opened = {
  readonly close: () => void;
  /** When it is gone, whoever closed it. */
  readonly closed: Promise<void>;
};

/** Shows a dialog beside the components of the page, with the page's store, router and texts, until it emits "close". */
export type OpenDialog = <C extends Component>(component: C, props: PropsOf<C>) => Opened;

/** Room for components that belong to none of the page's own. */
export function createStage(app: App) {
  const shown = shallowReactive(new Map<number, { readonly component: Component; readonly props: object }>());
  let count = 0;

  const stage = createVNode(() => [...shown].map(([key, { component, props }]) => h(component, { ...props, key })));
  stage.appContext = app._context;
  // Whatever lies above a page moves itself to the body.
  const place = document.createElement("div");
  render(stage, place);
  app.onUnmount(() => render(null, place));

  /** `props` are made with the function that takes the component away again. */
  return function show<C extends Component>(component: C, props: (close: () => void) => PropsOf<C>): Opened {
    const key = count++;
    let close = (): void => {};
    const closed = new Promise<void>((resolve) => {
      close = () => {
        shown.delete(key);
        resolve();
      };
    });
    shown.set(key, { component, props: props(close) });
    return { close, closed };
  };
}
