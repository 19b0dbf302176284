import type { Endpoints } from "../drive/endpoint";
import type { World } from "../world";
import { boardEndpoints } from "./boardEndpoints";
import { botEndpoints } from "./botEndpoints";
import { linkEndpoints } from "./links";
import { manageEndpoints } from "./manageEndpoints";
import { pictureEndpoints } from "./pictures";
import { postEndpoints } from "./postEndpoints";
import { taskEndpoints } from "./tasks";

/** All that clients ask about boards. */
export const everyBoardEndpoint = (world: World): Endpoints => ({
  ...boardEndpoints(world),
  ...manageEndpoints(world),
  ...postEndpoints(world),
  ...botEndpoints(world),
  ...pictureEndpoints(world),
  ...linkEndpoints(world),
  ...taskEndpoints(world),
});
