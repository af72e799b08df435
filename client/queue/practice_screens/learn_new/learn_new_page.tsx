/*
 * Lets the user decide which new cards of a folder to learn, and in what order, before a queue
 * opens. The page loads the folder, its documents with unlearned cards and, for an exam, its
 * learning plan. The panel then derives what is left of the goals, how many cards are available
 * and how many to announce. Starting takes one of three routes, depending on whether a document is
 * chosen, whether there is an exam and which order is set.
 */
import { type ReactElement, useState } from "react";
import {
  getLearnedByExam,
  getLearnNewItem,
  type LearnNewItem,
  progressOf,
} from "#client/cards/learning_plan/exam_content.ts";
import { goToNeedToLearnQueue } from "#client/cards/learning_plan/need_to_learn_queue.ts";
import {
  getLearningProjectDocumentGroups,
  type LearningProjectDocumentGroup,
} from "#client/cards/learning_plan/project_cards.ts";
import { pages } from "#client/model/decks/needs.ts";
import { openFilteredQueue } from "#client/model/decks/practice_entries.ts";
import { titleOrUntitled } from "#client/model/zib/title_or_untitled.ts";
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { translate } from "#client/runtime/translate.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { EmptyState } from "#client/ui/controls/empty_state.tsx";
import { useAsync } from "#client/ui/hooks/use_async.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { MasteryNeedToLearnIcon } from "#client/ui/icons/icons.ts";
import { learnNewCards } from "../../overview/home/new_exam_content.tsx";
import { CardCount, GoalCompleteWarning, OptionRow, StartButton } from "./start_panel.tsx";

interface Content {
  folder?: ZibObject;
  /** Documents with cards that were never learnt. */
  documents: readonly LearningProjectDocumentGroup[];
  /** Only for an exam. */
  item?: LearnNewItem;
}

async function loadContent(folderId: string): Promise<Content> {
  const folder = await getZibCollection(currentKnowledgeBaseId()).findOneAsync(folderId);
  // A folder that isn't found gives content without documents, not an error, so the panel shows
  // its empty state.
  if (!folder) return { documents: [] };
  // Neither request needs the other's result, so they run side by side. If one fails, the whole
  // load fails.
  const [documents, item] = await Promise.all([getLearningProjectDocumentGroups(folder), getLearnNewItem(folder)]);
  return { folder, documents, item };
}

/** Before cards of a folder are learnt for the first time: what will be asked. */
export function LearnNewPage({ folderId }: { folderId: string }): ReactElement {
  // Until the load is done there is no content, and the page stays blank instead of briefly
  // claiming that nothing is left.
  const content = useAsync(() => loadContent(folderId), [folderId]);
  return (
    <div className="h-full overflow-y-auto px-6">
      <div className="mx-auto flex max-w-[560px] flex-col gap-4 pt-[clamp(24px,9vh,88px)] pb-10">
        {content && <StartPanel {...content} />}
      </div>
    </div>
  );
}

function StartPanel({ documents, folder, item }: Content): ReactElement {
  // Undefined stands for all documents.
  const [documentId, setDocumentId] = useState<string>();
  const [order, setOrder] = useState<"in_order" | "shuffled">("in_order");
  // Both figures are 0 when the folder is no exam, so 0 for today can mean either a finished goal
  // or none at all. The warning further down therefore also asks for item.
  const { ofToday, ofWeek } = useReactive(
    () => {
      const learned = folder && item && getLearnedByExam(folder.owner);
      const left = (goal: "day" | "week") => (item ? progressOf(item, learned, goal).remaining : 0);
      return { ofToday: left("day"), ofWeek: left("week") };
    },
    [folder, item],
    "learnNewGoals",
  );
  const total = documents.reduce((sum, { cards }) => sum + cards.length, 0);
  // The hooks above must run on every render, so this early return can't move before them. Back
  // leads into the folder if there is one, otherwise to the notes.
  if (!folder || total === 0) {
    return (
      <EmptyState
        icon={MasteryNeedToLearnIcon}
        title={translate("Nothing is left to learn here")}
        action={
          <Button onClick={() => (folder ? void folder.zoomIntoZib() : pages().open("Notes", {}))}>
            {translate("Back")}
          </Button>
        }
      >
        {translate("All cards have been learned once. From now on they come with the others that are due.")}
      </EmptyState>
    );
  }
  // A sole document counts as chosen without a click. Among several, an id that is unset or no
  // longer in the list finds nothing, which again means all of them.
  const chosen = documents.length === 1 ? documents[0] : documents.find((each) => each.documentZib._id === documentId);
  const available = chosen?.cards.length ?? total;
  // Today's remainder limits the number, but never beyond what is available; a remainder of 0
  // falls back to everything. With 12 cards available, 5 left today gives 5, 20 left gives 12 and
  // 0 left gives 12.
  const count = Math.min(ofToday || available, available);
  // A chosen document goes by its id and the order, without the count. All documents of an exam in
  // order are left to learnNewCards. What remains, a mixed order or a folder without an exam, gets
  // an explicit list of cards.
  const start = () => {
    if (chosen) goToNeedToLearnQueue({ documentId: chosen.documentZib._id, examId: folder._id, order });
    else if (item && order === "in_order") void learnNewCards(folder, count, true);
    else {
      // The list follows the documents one after another and is cut before the queue sees it. For
      // documents of 3 and 4 cards and a count of 5, it holds all 3 of the first and the first 2
      // of the second.
      const cardIds = documents.flatMap(({ cards }) => cards.map(({ cardId }) => cardId));
      openFilteredQueue(cardIds.slice(0, count), folder.owner, {
        [order === "in_order" ? "ordered" : "all"]: true,
        examId: folder._id,
      });
    }
  };
  // With a single document its row gets neither a choice mark nor a click handler, since there is
  // nothing to choose between. The warning speaks of the week only once the week's remainder is 0
  // too, otherwise of the day.
  return (
    <>
      <header>
        <div className="text-ui zq-clr-content-tertiary">{titleOrUntitled(folder)}</div>
        <h1 className="font-[650] text-2xl">{translate("Learn new cards")}</h1>
      </header>
      {item && ofToday === 0 && <GoalCompleteWarning completedGoal={ofWeek === 0 ? "week" : "day"} />}
      <div className="overflow-hidden rounded-md border zq-clr-background-elevated">
        {documents.length > 1 && (
          <OptionRow
            label={translate("All documents")}
            value={<CardCount count={total} />}
            isChosen={!chosen}
            onClick={() => setDocumentId(undefined)}
            dataTest="need-to-learn-all"
          />
        )}
        {documents.map(({ cards, documentZib, relativePathTitle, title }) => (
          <OptionRow
            key={documentZib._id}
            label={title}
            description={relativePathTitle === title ? undefined : relativePathTitle}
            value={<CardCount count={cards.length} />}
            isChosen={documents.length > 1 ? documentZib === chosen?.documentZib : undefined}
            onClick={documents.length > 1 ? () => setDocumentId(documentZib._id) : undefined}
            dataTest="need-to-learn-document"
          />
        ))}
      </div>
      <div className="overflow-hidden rounded-md border zq-clr-background-elevated">
        {ofToday > 0 && (
          <OptionRow
            label={translate("Left of today's goal")}
            value={<CardCount count={ofToday} />}
            dataTest="need-to-learn-today"
          />
        )}
        <OptionRow
          label={translate("Order")}
          value={order === "in_order" ? translate("As in the notes") : translate("Mixed")}
          onClick={() => setOrder(order === "in_order" ? "shuffled" : "in_order")}
          dataTest="need-to-learn-order"
        />
      </div>
      <StartButton
        title={count === 1 ? translate("Learn one card") : translate("Learn {{count, number}} cards", { count })}
        startDisabled={count === 0}
        onStart={start}
      />
    </>
  );
}
