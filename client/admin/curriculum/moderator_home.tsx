/*
 * Shows which lessons and which of their parts are finished, as a grid of lists. One request
 * brings all the lists in a single object, and `lists` says which of its fields to show, under
 * which title and in what order. Each field goes through `textsOf` into a `DoneList`. The list of
 * lessons has buttons that open a lesson's page; the others are plain text.
 */
import type { ReactElement } from "react";
import { pages } from "#client/model/decks/needs.ts";
import { translate } from "#client/runtime/translate.ts";
import { AdminSection, Loaded } from "../cells/admin_sections.tsx";
import { adminPost, textsOf, useAdminLoadOnOpen } from "../requests.ts";

/**
 * Each pair is a title and the field of the reply it stands for. The key of the first pair is
 * compared by name below to decide on links, so the two must change together.
 */
const lists = [
  ["Lesson IDs", "doneMCATLessonIds"],
  ["Pipeline Cards", "doneMCATLessonPipelinesCards"],
  ["Pipeline Quiz", "doneMCATLessonPipelinesQuiz"],
  ["Pipeline Tutor", "doneMCATLessonPipelinesTutor"],
  ["Pipeline Table", "doneMCATLessonPipelinesTable"],
  ["Pipeline Repeat", "doneMCATLessonPipelinesRepeat"],
  ["Pipeline Outline", "doneMCATLessonPipelinesOutline"],
  ["Pipeline QBank", "doneMCATLessonPipelinesQBank"],
] as const;

/** Where moderators of the curriculum begin: what is finished, and the way to each lesson. */
export function MCATAdminHome(): ReactElement {
  // The reply may be null; `done?.[key]` then hands undefined to `textsOf` for each list.
  const loading = useAdminLoadOnOpen(() =>
    adminPost<Record<string, unknown> | null>("/mcat_moderator/done_lesson_ids"),
  );
  return (
    <AdminSection title="Done Lessons">
      <Loaded from={loading}>
        {(done) => (
          <div className="grid w-full gap-4 @xl:grid-cols-2">
            {lists.map(([title, key]) => (
              <DoneList key={key} title={title} ids={textsOf(done?.[key])} hasLinks={key === "doneMCATLessonIds"} />
            ))}
          </div>
        )}
      </Loaded>
    </AdminSection>
  );
}

interface DoneListProps {
  title: string;
  /**
   * With links, each id is both a React key and the `lessonId` that is opened, so ids must not
   * repeat.
   */
  ids: readonly string[];
  /** They are lessons, and not parts of them. */
  hasLinks: boolean;
}

/**
 * The total is the length of `ids`, so it counts entries beyond the visible part of the scrolling
 * box too.
 */
function DoneList({ title, ids, hasLinks }: DoneListProps): ReactElement {
  return (
    <section aria-label={title} className="rounded-md border p-3">
      <h4 className="font-semibold">{title}</h4>
      <p className="zq-clr-content-secondary">{translate("Total: {{count, number}}", { count: ids.length })}</p>
      <div className="mt-2 max-h-[150px] overflow-y-auto font-mono text-xs">
        {hasLinks ? (
          ids.map((id) => (
            <button
              key={id}
              type="button"
              className="block zq-clr-content-accent underline underline-offset-2"
              onClick={() => pages().open("MCATAdmin.Lesson", { lessonId: id })}
            >
              {id}
            </button>
          ))
        ) : (
          <pre>{JSON.stringify(ids, undefined, 2)}</pre>
        )}
      </div>
    </section>
  );
}
