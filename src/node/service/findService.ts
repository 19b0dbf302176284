/** Service objects by the names that callers use. */
type Services = Readonly<Record<string, object>>;

/** The service that offers a function at the moment, if any does. It fails while nobody is signed in when it belongs to an account. */
export type FindService = (service: string, member: string) => object | undefined;

/** A service may have functions on both sides: `CorpManager` knows the companies before one is chosen. */
export const createFindService =
  (ofProcess: Services, ofSignIn: () => Services): FindService =>
  (name, member) => {
    const known = Object.hasOwn(ofProcess, name) ? ofProcess[name] : undefined;
    return known && member in known ? known : ofSignIn()[name];
  };
