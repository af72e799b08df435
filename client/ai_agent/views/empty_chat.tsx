/*
 * Draws suggestions of what to ask, chosen by what is on screen, under one line of features. The
 * ids of the visible documents drive it: when they change, findPills works out the kind of page,
 * the kind of note and a learning source, and pillsFor and activitiesFor turn these into pills.
 * EmptyChat holds new pills back while the user writes or points at the old ones. A press then
 * puts words into the field, starts an activity or sends the label as a message.
 */
import { type ReactElement, useRef, useState } from "react";
import { findSharedNote } from "#client/model/zib/shared_text.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { translate } from "#client/runtime/translate.ts";
import { AiFeature, enableAIFeatures } from "#client/settings/ai_features.ts";
import { UserDataStore } from "#client/settings/user_data_store.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { keepFocus } from "#client/ui/focus/keep_focus.ts";
import { useAsync, useAsyncAction } from "#client/ui/hooks/use_async.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { useResizeObserver } from "#client/ui/hooks/use_resize_observer.ts";
import {
  AiSummaryIcon,
  BookOpenTextIcon,
  BulbFilledIcon,
  CalendarAltIcon,
  CardsIcon,
  FolderOneIcon,
  HintOutlineIcon,
  ListIcon,
  ListOrderedIcon,
  OpenInEditorIcon,
  QuizQuestionmarkIcon,
  SidebarSearchIcon,
  SkipForwardOutlineIcon,
  SparklesOneIcon,
  SquareCheckIcon,
  TextOneIcon,
} from "#client/ui/icons/icons.ts";
import type { Icon } from "#client/ui/icons/make_icon.tsx";
import { toast } from "#client/ui/popups/toast.ts";
import type { AIAgentContextKind } from "../contexts/context_kind.ts";
import { findNoteKind, type NoteKind } from "../contexts/note_kind.ts";
import { captureContextKind, visibleDocumentIds } from "../contexts/page_contexts.ts";
import type { AIAgentController } from "../controller/agent_controller.ts";
import { studyPlaces } from "../needs.ts";

/**
 * With neither begins nor start, the label itself is sent, so it must read as a request to the
 * tutor. If both were set, begins would win, because PillButton tests it first.
 */
interface Pill {
  id: string;
  label: string;
  icon: Icon;
  /** Waits in the field for the rest of the sentence. */
  begins?: string;
  /** In place of a message. */
  start?(): Promise<void>;
}

/**
 * An activity whose name is not listed here gets the sparkles icon in activitiesFor.
 */
const activityIcons = new Map<string, Icon>([
  ["flashcards", CardsIcon],
  ["quiz", SquareCheckIcon],
]);

/** What one could ask, by what is on screen. */
export function EmptyChat({ controller }: { controller: AIAgentController }): ReactElement {
  // Joined into one string so that the dependency below compares by content: a new array with the
  // same two ids is again "a,b" and starts no new search.
  const ids = useReactive(visibleDocumentIds, [], "agentSuggestions").join();
  // The last argument gives pills to draw before a search has a result. With no document visible
  // the split yields a list with one empty id and not an empty list, which is why findPills tests
  // the first id before it uses it.
  const found = useAsync(() => findPills(ids.split(",")), [ids], pillsFor(null, undefined));
  const isWriting = useReactive(() => controller.input.get() !== "", [], "agentSuggestionsStay");
  const [isPointedAt, setPointedAt] = useState(false);
  // The pills on screen are a copy that may lag behind what was found. React allows a component to
  // set its own state while rendering if a condition ends the repetition: after setPills(found)
  // both are equal. Pills held back come in with the render that follows when the pointer leaves
  // or the field is emptied.
  const [pills, setPills] = useState(found);
  // Nothing changes under the pointer, or beside the words that somebody writes.
  if (pills !== found && !isWriting && !isPointedAt) setPills(found);
  return (
    <div className="flex h-full flex-col items-start justify-end gap-2">
      <FeatureStrip />
      <p className="mb-1 text-ui zq-clr-content-secondary">
        {translate("It finds, explains and drafts. Your notes change only when you press a button.")}
      </p>
      <div
        className="flex flex-col items-start gap-2"
        onPointerEnter={() => setPointedAt(true)}
        onPointerLeave={() => setPointedAt(false)}
      >
        {pills.map((pill) => (
          <PillButton key={pill.id} pill={pill} controller={controller} />
        ))}
      </div>
    </div>
  );
}

function PillButton({ pill, controller }: { pill: Pill; controller: AIAgentController }): ReactElement {
  const { id, label, icon, begins, start } = pill;
  const press = useAsyncAction(async () => {
    if (begins !== undefined) return controller.beginInput(begins);
    // The promise is dropped on purpose of the loading state: the press is over at once, and the
    // button does not wait for the answer.
    if (!start) return void controller.handleSubmit({ text: label });
    try {
      // Awaited, so that the button shows its loading state until the activity has started and a
      // rejection lands in the catch.
      await start();
    } catch (error) {
      toast.error(error instanceof Error ? error.message : translate("This could not be opened."));
    }
  });
  return (
    <Button
      className="[&>svg]:zq-clr-content-accent"
      startEnhancer={icon}
      isLoading={press.isLoading}
      data-ai-agent-empty-state-button={id}
      data-test={`AI Agent Empty State ${id} Button`}
      onMouseDown={keepFocus}
      onClick={() => void press.run()}
    >
      {label}
    </Button>
  );
}

async function findPills(documentIds: readonly string[]): Promise<Pill[]> {
  const kind = await captureContextKind();
  const [documentId = ""] = documentIds;
  const isText = kind === "text_document" && documentId !== "";
  // The kind of note is looked up for text documents alone and from the first visible one. Other
  // kinds of page get undefined.
  const questions = pillsFor(kind, isText ? await findNoteKind(documentId) : undefined);
  const documents = await Promise.all(documentIds.map((id) => findSharedNote(id)));
  // All visible documents are searched and not just the first, so a learning source open beside a
  // note still brings its activities. Ids without a note are skipped, and of several sources the
  // first in order is taken.
  const source = documents.find((zib) => zib?.isLearningSourceFile());
  return source ? [...activitiesFor(source), ...questions] : questions;
}

function activitiesFor(source: ZibObject): Pill[] {
  const { activities = [], startActivity } = studyPlaces();
  // Without a way to start activities, or with the feature turned off, the list is empty and
  // findPills returns the questions alone.
  if (!startActivity || !enableAIFeatures(AiFeature.LearnPDF)) return [];
  // Read without tracking, since this runs inside an asynchronous search. A changed setting counts
  // from the next search on.
  const hasCards = UserDataStore.enableFlashcardFeatures.getNonReactive();
  const offered = activities.filter(({ name }) => hasCards || name !== "flashcards");
  // The prefix keeps the ids apart: the activity "quiz" becomes "activity-quiz" and does not clash
  // with the question pill "quiz", which can stand in the same list and would share its React key.
  return offered.map(({ name, label }) => ({
    ...{ id: `activity-${name}`, label, icon: activityIcons.get(name) ?? SparklesOneIcon },
    start: () => startActivity(source, name),
  }));
}

/**
 * The order in each returned list is the order on screen. A folder, for example, gives the pills
 * folder, quiz and search, of which search has begins and waits in the field for more words.
 */
function pillsFor(kind: AIAgentContextKind | null, noteKind: NoteKind): Pill[] {
  const asks = { id: "quiz", icon: QuizQuestionmarkIcon, label: translate("Ask me questions about this") };
  const summary = { id: "summary", icon: AiSummaryIcon, label: translate("Summarize what I have open") };
  const search = {
    id: "search",
    icon: SidebarSearchIcon,
    label: translate("Find in my notes…"),
    begins: translate("What do my notes say about "),
  };
  switch (kind) {
    case "flashcard":
    case "practice_exam_question":
      return [
        { id: "hint", icon: HintOutlineIcon, label: translate("Give me a hint") },
        { id: "simpler", icon: TextOneIcon, label: translate("Explain this in simpler words") },
        { id: "example", icon: BulbFilledIcon, label: translate("Give me an example") },
      ];
    case "learn_summary":
    case "pdf":
    case "handwritten_document":
      return [summary, { id: "points", icon: ListIcon, label: translate("What are the most important points?") }, asks];
    case "folder":
      return [{ id: "folder", icon: FolderOneIcon, label: translate("What is in this folder?") }, asks, search];
    // Also reached when the kind is null. An empty note has nothing to summarize, so it gets an
    // outline and the search.
    default:
      if (noteKind === "empty") {
        const outline = {
          id: "outline",
          icon: ListOrderedIcon,
          label: translate("Draft an outline…"),
          begins: translate("Draft an outline about "),
        };
        return [outline, search];
      }
      // An unknown kind of note is treated as study notes, so pillsFor(null, undefined) gives
      // summary, missing and quiz. Other kinds of note fall through to the list below.
      if (noteKind === undefined || noteKind === "study_notes") {
        return [
          summary,
          { id: "missing", icon: BulbFilledIcon, label: translate("What is missing in these notes?") },
          asks,
        ];
      }
      return [
        summary,
        { id: "next", icon: SkipForwardOutlineIcon, label: translate("What should I do next?") },
        search,
      ];
  }
}

/** What it can do, in one line: all of it, or only the beginning. */
function FeatureStrip(): ReactElement {
  const hasCards = useReactive(() => UserDataStore.enableFlashcardFeatures.get(), [], "agentFeatures");
  const strip = useRef<HTMLUListElement>(null);
  // Starts as true, so the whole line is drawn until the first measurement.
  const [fits, setFits] = useState(true);
  // If the entries need 400 pixels and the strip has 320, 400 <= 320 is false and those after the
  // second turn invisible. They still count in scrollWidth, so a strip widened to 400 shows them
  // again. Taken out of the list, they would make the rest seem to fit.
  useResizeObserver(strip, () => setFits(strip.current!.scrollWidth <= strip.current!.clientWidth));
  // The order matters, as the first two entries stay visible in a narrow strip. Without flashcards
  // these are the explanations and the drafts.
  const features: readonly { icon: Icon; label: string; hue: string }[] = [
    ...(hasCards ? [{ icon: CardsIcon, label: translate("Flashcards"), hue: "text-(--hue-blue)" }] : []),
    { icon: BookOpenTextIcon, label: translate("Explanations"), hue: "text-(--hue-green)" },
    { icon: OpenInEditorIcon, label: translate("Drafts"), hue: "text-(--hue-purple)" },
    { icon: CalendarAltIcon, label: translate("Exam plans"), hue: "text-(--hue-orange)" },
  ];
  return (
    <ul ref={strip} className="flex w-full gap-x-2 overflow-hidden whitespace-nowrap text-sm zq-clr-content-tertiary">
      {features.map(({ icon: FeatureIcon, label, hue }, i) => (
        // Those that are left out keep their room: it tells when there is enough.
        <li key={label} className={`flex items-center gap-1.5 ${fits || i < 2 ? "" : "invisible"}`}>
          {i > 0 && <span aria-hidden>·</span>}
          <FeatureIcon size={14} className={hue} />
          {label}
        </li>
      ))}
    </ul>
  );
}
