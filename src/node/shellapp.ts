/** The application's name and its folders, as the parent process hands them over. */
export type PathRecord = {
  readonly name: string;
  readonly appPath: string;
  readonly userData: string;
  readonly temp: string;
  readonly exe: string;
};
