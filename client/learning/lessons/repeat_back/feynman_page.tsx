/*
 * Opens a section's source and its storage, and shows a spinner, an error or the workspace for
 * explaining it. The outline lives in the storage alone: `Section` reads it reactively, the
 * workspace hands each change to `onChange`, and the write there leads to the next render. No
 * component state holds a second copy that could drift from it.
 */
import { type ReactElement, useEffect, useState } from "react";
import { translate } from "#client/runtime/translate.ts";
import { EmptyState } from "#client/ui/controls/empty_state.tsx";
import { CenteredSpinner } from "#client/ui/controls/spinner.tsx";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { openLessonViewCount, useOpenViewCounter } from "#client/ui/registries/open_views.ts";
import { parseIfJson } from "#libs/shared/http_request.ts";
import { getLessonKey } from "../page/lesson_key.ts";
import { getLessonErrorMessage } from "../run/lesson_errors.ts";
import { type LessonSource, loadLessonSource } from "../run/lesson_source.ts";
import { InteractiveLearnLessonStorage } from "../saved/lesson_storage.ts";
import { emptyOutline, type FeynmanOutline } from "./outline.ts";
import { FeynmanOutlineWorkspace } from "./workspace.tsx";

interface SectionProps {
  knowledgeBaseId: string;
  zibId: string;
  sectionId: string;
}

type Opened = { source: LessonSource; storage: InteractiveLearnLessonStorage };
/**
 * The storage key of the outline. Under another value, outlines saved so far would no longer be
 * found.
 */
const OUTLINE = "own-words";

/** Explaining a section without a lesson. What was said is there again the next time. */
export function FeynmanPdfSectionPage({ knowledgeBaseId, zibId, sectionId }: SectionProps): ReactElement {
  // Its tutor stands on the page. That of a study session would cover the buttons.
  useOpenViewCounter(openLessonViewCount, true);
  const [opened, setOpened] = useState<Opened | { error: unknown }>();
  useEffect(() => {
    // Cleared when the ids change or the page closes, so a slow load for an earlier section can't
    // replace a later one.
    let isLatest = true;
    // Both steps share one promise, so a failure of either reaches the same error state. The
    // source comes first because the storage is opened with its `zib`.
    const open = async () => {
      const source = await loadLessonSource(knowledgeBaseId, zibId, sectionId);
      return { source, storage: await InteractiveLearnLessonStorage.open(source.zib, sectionId) };
    };
    open().then(
      (found) => isLatest && setOpened(found),
      (error) => isLatest && setOpened({ error }),
    );
    return () => {
      isLatest = false;
    };
  }, [knowledgeBaseId, zibId, sectionId]);
  if (!opened) return <CenteredSpinner />;
  // Asks for the key and not its value, so even a rejection with undefined is shown as an error.
  if ("error" in opened) {
    return (
      <EmptyState title={translate("Could not open the section")}>{getLessonErrorMessage(opened.error)}</EmptyState>
    );
  }
  return <Section {...opened} lessonKey={getLessonKey({ knowledgeBaseId, zibId, sectionId })} />;
}

function Section({ source, storage, lessonKey }: Opened & { lessonKey: string }): ReactElement {
  const stored = useReactive(() => storage.getItem(OUTLINE), [storage], "ownWords");
  // Until something has been stored the workspace starts from `emptyOutline`, and nothing is
  // written before its first change.
  const outline = stored ? (parseIfJson(stored) as FeynmanOutline) : emptyOutline;
  return (
    <div className="h-full overflow-y-auto">
      <div className="mx-auto flex min-h-full max-w-[720px] flex-col px-6 pt-12">
        <FeynmanOutlineWorkspace
          title={source.section.title}
          source={source}
          lessonKey={lessonKey}
          points={[]}
          outline={outline}
          onChange={(next) => storage.setItem(OUTLINE, JSON.stringify(next))}
          onDone={() => {}}
          onGoOn={() => void source.zib.zoomIntoZib()}
        />
      </div>
    </div>
  );
}
