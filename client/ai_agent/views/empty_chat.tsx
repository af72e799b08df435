import type { ReactElement } from "react";
import { translate } from "#client/runtime/translate.ts";
import { UserDataStore } from "#client/settings/user_data_store.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { useAsync } from "#client/ui/hooks/use_async.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { BookOpenTextIcon, CalendarAltIcon, CardsIcon, OpenInEditorIcon } from "#client/ui/icons/icons.ts";
import type { Icon } from "#client/ui/icons/make_icon.tsx";
import type { AIAgentContextKind } from "../contexts/context_kind.ts";
import { findNoteKind, type NoteKind } from "../contexts/note_kind.ts";
import { captureContextKind, visibleDocumentIds } from "../contexts/page_contexts.ts";
import type { AIAgentController } from "../controller/agent_controller.ts";

interface Pill {
  id: string;
  label: string;
  /** Waits in the field for the rest of the sentence. */
  begins?: string;
}

/** What one could ask, by what is on screen. */
export function EmptyChat({ controller }: { controller: AIAgentController }): ReactElement {
  const ids = useReactive(visibleDocumentIds, [], "agentSuggestions").join();
  const pills = useAsync(
    async () => {
      const [documentId = ""] = ids.split(",");
      const kind = await captureContextKind();
      const isText = kind === "text_document" && documentId !== "";
      return pillsFor(kind, isText ? await findNoteKind(documentId) : undefined);
    },
    [ids],
    pillsFor(null, undefined),
  );
  const press = ({ label, begins }: Pill) => {
    if (begins === undefined) void controller.handleSubmit({ text: label });
    else controller.beginInput(begins);
  };
  return (
    <div className="flex h-full flex-col items-start justify-end gap-2">
      <FeatureStrip />
      <p className="mb-1 text-ui zq-clr-content-secondary">
        {translate("It finds, explains and drafts. Your notes change only when you press a button.")}
      </p>
      {pills.map((pill) => (
        <Button
          key={pill.id}
          data-ai-agent-empty-state-button={pill.id}
          data-test={`AI Agent Empty State ${pill.id} Button`}
          onClick={() => press(pill)}
        >
          {pill.label}
        </Button>
      ))}
    </div>
  );
}

function pillsFor(kind: AIAgentContextKind | null, noteKind: NoteKind): Pill[] {
  const asks = { id: "quiz", label: translate("Ask me questions about this") };
  const summary = { id: "summary", label: translate("Summarize what I have open") };
  const search = {
    id: "search",
    label: translate("Find in my notes…"),
    begins: translate("What do my notes say about "),
  };
  switch (kind) {
    case "flashcard":
    case "practice_exam_question":
      return [
        { id: "hint", label: translate("Give me a hint") },
        { id: "simpler", label: translate("Explain this in simpler words") },
        { id: "example", label: translate("Give me an example") },
      ];
    case "learn_summary":
    case "pdf":
    case "handwritten_document":
      return [summary, { id: "points", label: translate("What are the most important points?") }, asks];
    case "folder":
      return [{ id: "folder", label: translate("What is in this folder?") }, asks, search];
    default:
      if (noteKind === "empty") {
        const outline = {
          id: "outline",
          label: translate("Draft an outline…"),
          begins: translate("Draft an outline about "),
        };
        return [outline, search];
      }
      if (noteKind === undefined || noteKind === "study_notes") {
        return [summary, { id: "missing", label: translate("What is missing in these notes?") }, asks];
      }
      return [summary, { id: "next", label: translate("What should I do next?") }, search];
  }
}

/** What it can do, in one line. What has no room is left out. */
function FeatureStrip(): ReactElement {
  const hasCards = useReactive(() => UserDataStore.enableFlashcardFeatures.get(), [], "agentFeatures");
  const features: readonly { icon: Icon; label: string }[] = [
    ...(hasCards ? [{ icon: CardsIcon, label: translate("Flashcards") }] : []),
    { icon: BookOpenTextIcon, label: translate("Explanations") },
    { icon: OpenInEditorIcon, label: translate("Drafts") },
    { icon: CalendarAltIcon, label: translate("Exam plans") },
  ];
  return (
    <ul className="flex h-5 flex-wrap items-center gap-x-3 overflow-hidden text-sm zq-clr-content-tertiary">
      {features.map(({ icon: FeatureIcon, label }) => (
        <li key={label} className="flex h-5 items-center gap-1.5">
          <FeatureIcon size={14} />
          {label}
        </li>
      ))}
    </ul>
  );
}
