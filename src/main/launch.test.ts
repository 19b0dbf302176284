import { expect, test } from "vitest";
import { readLaunch } from "@/main/launch";

test("what opens links starts the program as the user does: on the screen, and closed to debuggers", () => {
  const asked = [
    "--user-data=/a",
    "--ports=20000",
    "--debug-pages",
    "--headless",
    "--hidden",
    "nimbra://public.action/openhomepage",
  ];
  const { command, passedOn } = readLaunch(asked);
  expect(command.slice(-2)).toEqual(["--user-data=/a", "--ports=20000"]);
  expect(passedOn).toEqual(["--debug-pages", "--headless"]); // to a start that takes the place of this one
});
