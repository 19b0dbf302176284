/** What the components of a page tell one another, by name. The name begins with the area that listens. */
export type BusEvents = {
  /** The pointer has left the context menu of that id. */
  mouseleave: (menuId: string) => void;
};
