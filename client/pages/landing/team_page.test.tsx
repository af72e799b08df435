/*
 * Renders the team page to plain markup, where no effects run, so the names have to come from the
 * context handed in.
 */
import { renderToStaticMarkup } from "react-dom/server";
import { expect, test } from "vitest";
import { ServerDataContext } from "#client/ui/hooks/use_server_data.ts";
import { TeamPage } from "./team_page.tsx";

test("a team that came with the page is there at once, in its order", () => {
  // Listed against their sorting_index, so the test fails if the page keeps the given order.
  const teamMembers = [
    { sorting_index: 2, name: "Grace" },
    { sorting_index: 1, name: "Ada" },
  ];
  const page = renderToStaticMarkup(
    <ServerDataContext value={{ teamMembers }}>
      <TeamPage />
    </ServerDataContext>,
  );
  expect(page.match(/Ada|Grace/g)).toEqual(["Ada", "Grace"]);
});
