/** Where the program's own pages lie. The browser leads this name to our server, so that storage and cached files outlive a change of port. */
export const ownOrigin = "http://nimbra.localhost";
