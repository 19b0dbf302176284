/** Lies on the clipboard in place of files, so that an earlier copy is not pasted. */
export const noFilesMark = "Nimbra:Empty";
