/**
 * Where something was that not everybody may have, and is no more. Programs that have it open go on saving there, and what a member makes
 * there may be made of it.
 */
export class LeftPlace {
  id?: number = undefined;
  space_id = "";
  /** Below the space's folder. */
  diskPath = "";
  /** What has left it. */
  file_id = "";
  file_type = 0;
}
