/*
 * Lists what users wrote about tutorials that did not help them, in one section for each tutorial.
 * The answer of the backend is grouped once, as part of loading, so the drawing code gets pairs of
 * a tutorial and its entries.
 */
import type { ReactElement } from "react";
import { toDayText } from "#client/model/todos/calendar_days.ts";
import { UserLink } from "../admin_link.tsx";
import { AdminSection, Loaded } from "../cells/admin_sections.tsx";
import { adminPost, listOf, useAdminLoadOnOpen } from "../requests.ts";
import { groupFeedback, type TutorialFeedback } from "./grouped_feedback.ts";

/** What people wrote about tutorials that did not help them. */
export function Feedback(): ReactElement {
  // The type given to listOf is a claim about the answer: no schema checks the entries here.
  // Grouping inside the loader also means that drawing again doesn't repeat it. An entry without a
  // timestamp is shown without a day.
  const loading = useAdminLoadOnOpen(async () =>
    groupFeedback(listOf<TutorialFeedback>(await adminPost("/admin/tutorials_feedback"))),
  );
  return (
    <>
      <h3 className="font-semibold text-md">Not Helpful Tutorial Feedback</h3>
      <Loaded from={loading}>
        {(groups) =>
          groups.length === 0
            ? "Nothing here."
            : groups.map(([tutorial, entries]) => (
                <AdminSection key={tutorial} title={tutorial}>
                  <ul className="flex list-disc flex-col gap-1 ps-5">
                    {entries.map(({ feedback, timestamp, user }) => (
                      <li key={`${user} ${timestamp} ${feedback}`}>
                        {timestamp && <b>{toDayText(new Date(timestamp))} </b>}
                        {feedback} (<UserLink userId={user} />)
                      </li>
                    ))}
                  </ul>
                </AdminSection>
              ))
        }
      </Loaded>
    </>
  );
}
