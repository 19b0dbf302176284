/** The origin of the program's own window pages. */
export const ownOrigin = "http://nimbra.localhost";
