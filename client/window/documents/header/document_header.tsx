/*
 * Puts together what stands above a document's lines: an empty heading that is handed out through
 * titleRef, the row of facts, and sections that depend on the kind of note. One reactive
 * computation looks the note up and settles which sections apply. Those loaded on demand share a
 * Suspense boundary, so the title and the facts need not wait for them. The buttons for typed
 * answers and new documents stand outside that boundary.
 */
import { type ReactElement, type Ref, Suspense } from "react";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { translate } from "#client/runtime/translate.ts";
import { recordUsage } from "#client/settings/usage/record_usage.ts";
import { Trackables } from "#client/settings/usage/trackables.ts";
import { lazyComponent } from "#client/ui/controls/lazy_component.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { FolderOneIcon, PlusIcon } from "#client/ui/icons/icons.ts";
import { findZib } from "../../looks/note_look.ts";
import { partsOfPages } from "../../needs.ts";
import { startDocument } from "../open_document.ts";
import { DocumentFacts } from "./document_facts.tsx";
import { EnableTypeInAnswerButton } from "./type_in_answer.tsx";

const TodoDocumentFields = lazyComponent(async () => (await import("./todo_fields.tsx")).TodoDocumentFields);
const PinnedDocumentTodos = lazyComponent(() => partsOfPages().PinnedDocumentTodos());
const DailyDocumentCalendarAgenda = lazyComponent(
  async () => (await import("#client/calendar/day_agenda.tsx")).DailyDocumentCalendarAgenda,
  null,
);
const FolderStatusBars = lazyComponent(async () => (await import("./folder_status.tsx")).FolderStatusBars);
const StudyWarnings = lazyComponent(
  async () => (await import("#client/exams/warnings/study_warnings.tsx")).StudyWarnings,
);

interface DocumentHeaderProps {
  zibId: string;
  /** The outline draws the title there, and makes it its first line. */
  titleRef: Ref<HTMLDivElement>;
  readOnly?: boolean;
  /** In place of the focused pane. */
  openNote?(zibId: string): void;
}

/** All that stands above the lines of a document. */
export function DocumentHeader({ zibId, titleRef, readOnly, openNote }: DocumentHeaderProps): ReactElement {
  const { zib, isDay, isTodo, showsTodos, isStudied, isExplicitFolder } = useReactive(
    () => {
      // If the note is not found the flags are empty or false, and the sections below also ask for
      // zib itself. A note counts as studied if it is a folder or has an exam date, so a plain
      // document with an exam gets the status bars, too.
      const zib = findZib(zibId);
      return {
        zib,
        isDay: zib?.hasPowerup(BuiltInPowerupCode.DailyDocument),
        isTodo: zib?.getTodoStatus(),
        showsTodos: zib?.[ZibFieldKeys.PINNED_TODOS_PANEL] === true,
        isStudied: zib?.isFolder() || !!zib?.getExamDate(),
        isExplicitFolder: zib?.isExplicitFolder(),
      };
    },
    [zibId],
    "DocumentHeader",
  );
  return (
    <header className="group/header mb-[22px]">
      {/* biome-ignore lint/a11y/useSemanticElements: the editor takes the element over, also what it is called */}
      <div ref={titleRef} role="heading" aria-level={1} className="outline-title" />
      {/* The rest runs the way that the title does, but its words speak the language of the interface. */}
      <div className="flex flex-col gap-3 [.outline-title:dir(rtl)+&]:[direction:rtl] [&_*]:[unicode-bidi:plaintext]">
        <DocumentFacts zibId={zibId} readOnly={readOnly} openNote={openNote} />
        <Suspense>
          {zib && isDay && !readOnly && <DailyDocumentCalendarAgenda document={zib} />}
          {zib && isTodo && <TodoDocumentFields zib={zib} readOnly={readOnly} />}
          {zib && showsTodos && !readOnly && <PinnedDocumentTodos document={zib} />}
          {zib && isStudied && <FolderStatusBars folder={zib} />}
          {zib && isStudied && !readOnly && <StudyWarnings folder={zib} />}
        </Suspense>
        {zib && !readOnly && <EnableTypeInAnswerButton document={zib} />}
        {zib && !readOnly && isExplicitFolder && <CreateDocumentButton folder={zib} />}
      </div>
    </header>
  );
}

/** In an empty folder it is all there is to do. Else it shows when somebody attends to the header. */
function CreateDocumentButton({ folder }: { folder: ZibObject }): ReactElement {
  // Only children that the editor shows count. A folder whose children are all hidden therefore
  // gets the large button.
  const isEmpty = useReactive(() => !folder.anyChildrenThatAreVisibleInEditor(), [folder], "CreateDocumentButton");
  const ButtonIcon = isEmpty ? FolderOneIcon : PlusIcon;
  // The small look is transparent until the header is hovered or holds the focus. It relies on the
  // group named "header" that DocumentHeader sets on its outer element; without that class it
  // would stay invisible.
  const look = isEmpty
    ? "justify-center rounded-md border border-dashed zq-clr-border-strong py-6 hover:zq-clr-background-secondary"
    : "-mb-[18px] h-7 self-start pl-1 opacity-0 group-focus-within/header:opacity-100 group-hover/header:opacity-100";
  return (
    <button
      type="button"
      className={`flex items-center gap-1.5 text-ui zq-clr-content-tertiary transition hover:zq-clr-content-primary ${look}`}
      onClick={({ detail, shiftKey }) => {
        // A double click means one document, too.
        if (detail > 1) return;
        // A single click has a detail of 1 and a key press 0, so both get here, while the second
        // click of a pair has 2 and returned above. Neither call is awaited, so the new document
        // does not wait for the count.
        void recordUsage(Trackables.AddDocumentToFolder);
        void startDocument({ folder, inNewPane: shiftKey });
      }}
    >
      <ButtonIcon size={16} />
      {translate("Create a Document")}
    </button>
  );
}
