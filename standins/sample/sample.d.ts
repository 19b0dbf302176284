declare module "*?inline" {
  /** As a data address. */
  const address: string;
  export default address;
}
