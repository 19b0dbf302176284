const pictures = /\.(?:gif|jpe?g|tiff?|png|webp|bmp)$/i;

export const isPictureName = (name: string): boolean => pictures.test(name);
/** Of a path of any system. */
export const lastPart = (path: string): string => path.split(/[/\\]/).at(-1) ?? "";
