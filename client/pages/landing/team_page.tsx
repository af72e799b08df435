/*
 * Shows the people of the team as a grid of names and positions. The hook takes a first list from
 * what the server put into the context, and after mounting it asks the server for the list, whose
 * answer replaces the first. The spinner stands only while there is neither a list nor an end of
 * that request.
 */
import { type ReactElement, useContext, useEffect, useState } from "react";
import { z } from "zod";
import { translate } from "#client/runtime/translate.ts";
import { callServerApi } from "#client/storage/backend/backend_request.ts";
import { EmptyState } from "#client/ui/controls/empty_state.tsx";
import { CenteredSpinner } from "#client/ui/controls/spinner.tsx";
import { ServerDataContext } from "#client/ui/hooks/use_server_data.ts";
import { GroupIcon } from "#client/ui/icons/icons.ts";

/**
 * Checks the list in the context as well as the answer to the request. Further fields pass, and a
 * position may be missing or null, but one entry without a name makes the whole list fail.
 */
const memberList = z.array(
  z.looseObject({ sorting_index: z.number(), name: z.string(), position: z.string().nullish() }),
);

/** Who makes the application. */
export function TeamPage(): ReactElement {
  const { isLoaded, teamMembers } = useTeamMembers();
  if (!isLoaded) return <CenteredSpinner />;
  if (teamMembers.length === 0)
    return <EmptyState icon={GroupIcon} title={translate("The team could not be loaded.")} />;
  return (
    <main className="h-full overflow-y-auto px-6">
      <div className="mx-auto max-w-[640px] py-16">
        <h1 className="mb-8 font-bold text-3xl">{translate("The team")}</h1>
        <ul className="grid grid-cols-2 gap-6 max-sm:grid-cols-1">
          {teamMembers.map(({ name, position, sorting_index }) => (
            <li key={`${sorting_index} ${name}`}>
              <div className="font-semibold">{name}</div>
              <div className="text-ui zq-clr-content-secondary">{position}</div>
            </li>
          ))}
        </ul>
      </div>
    </main>
  );
}

/** At once when the server has drawn the page with them. The list is asked for all the same: it may have changed. */
function useTeamMembers() {
  const { teamMembers: given } = useContext(ServerDataContext);
  // safeParse doesn't throw: a missing or malformed list becomes undefined, and the page then
  // waits for the request.
  const [members, setMembers] = useState(() => memberList.safeParse(given).data);
  const [hasAsked, setHasAsked] = useState(false);
  useEffect(() => {
    const asked = callServerApi("/api/platform/public/team_members", { schema: memberList });
    // After a failure the members stay as they were, so a list that is already on show remains.
    // The flag is set in either case, or the spinner would never end.
    asked
      .then(setMembers, (error) => console.warn("The team could not be loaded", error))
      .finally(() => setHasAsked(true));
  }, []);
  const sorted = (members ?? []).toSorted((a, b) => a.sorting_index - b.sorting_index);
  return { isLoaded: members !== undefined || hasAsked, teamMembers: sorted };
}
