/** Under it the shell keeps where the account's drive folder lies: the account's own row may be lost with its store. */
export const driveFolderKey = (vlUin: string): string => `client_rootDirectory_${vlUin}`;
