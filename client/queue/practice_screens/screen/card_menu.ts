/*
 * Builds the actions for the card on screen as groups of plain objects, each with a label, an icon
 * and a function to run. cardActionGroups gathers them from the card's item, its line q and the
 * practice's queue; entries that don't apply are false at first and are filtered out at the end.
 * The actions close over the item they were built for, so another card needs a new set. Changing
 * the schedule and leaving an exam both write first and tell the queue afterwards, so a failed
 * write leaves the queue untouched.
 */
import { leaveExamForToday } from "#client/cards/goals/practice_limits.ts";
import type { ShortcutActionId } from "#client/editor/keys/default_keys.ts";
import { askForLaterMessage } from "#client/editor/outline/badges/later_message.tsx";
import { passages } from "#client/editor/references/needs.ts";
import { passagesBesideCards } from "#client/editor/references/passages_beside_cards.ts";
import { getZibCollection } from "#client/model/zib/zib_collection.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BACKWARD_CARD_TYPE, FORWARD_CARD_TYPE } from "#client/records/card_fields.ts";
import { translate } from "#client/runtime/translate.ts";
import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";
import { keptDraft } from "#client/ui/hooks/use_kept_draft.ts";
import {
  ArrowBothIcon,
  CalendarAltIcon,
  DisableFlashcardIcon,
  EditBoxIcon,
  ExamPadFilledIcon,
  EyeOpenIcon,
  FlagIcon,
  FolderOneIcon,
  InfoIcon,
  ListIcon,
  MarkAsEditLaterIcon,
  MarkAsEditLaterWithMessageIcon,
  OpenInEditorIcon,
  PauseThickerIcon,
  SkipForwardOutlineIcon,
  TableIcon,
  TagIcon,
  TextCursorIcon,
  TextToSpeechIcon,
} from "#client/ui/icons/icons.ts";
import type { Icon } from "#client/ui/icons/make_icon.tsx";
import { tagChooser } from "../../needs.ts";
import {
  disableDescendantCards,
  laterMessagesTakenBack,
  practiceBackwardsToo,
  setCurrentZibForget,
  tagAsEditLater,
  toggleCurrentCardPractice,
} from "../../practice/card/card_actions.ts";
import { type CardFeature, switchOff, textToSpeech, typeInAnswer } from "../../practice/card/card_features.ts";
import { curriculumCardOf, reportCurriculumCard } from "../../practice/card/curriculum_card.ts";
import type { SpacedRepetitionBase } from "../../practice/card/spaced_repetition_base.ts";
import { type PartOfTable, toggleTableCardPractice } from "../../practice/card/table_practice.ts";
import type { QueueController } from "../../practice/controller/queue_controller.ts";
import { isGlobalQueue, isReadOnlyQueue } from "../../practice/controller/queue_props.ts";
import { isOpenedAsPage, type Practice } from "../../practice/practice.ts";
import { isOcclusionCard } from "../../practice/providers/spoilers.ts";
import type { CardItem } from "../../queue_items.ts";
import { viewOrDisableAncestors } from "./ancestors_popup.tsx";
import { openFeatureScope } from "./feature_scope.tsx";
import { askForText } from "./text_question.tsx";

export interface CardAction {
  label: string;
  icon: Icon;
  /**
   * The id of a shortcut, not the keys themselves; whoever shows the action looks up the keys
   * bound to it. Left undefined for actions that have no shortcut.
   */
  key?: ShortcutActionId;
  /** For what is switched on and off. */
  isOn?: boolean;
  /**
   * May return a promise or nothing. The result carries no meaning, so callers can drop it.
   */
  run(): unknown;
}

/** What the menu and the keys offer for the card on screen besides answering it, in groups. */
export function cardActionGroups(card: SpacedRepetitionBase, practice: Practice): CardAction[][] {
  // The item is read once here. The closures below keep working on this card even if the practice
  // has moved on by the time a dialog is answered.
  const { item } = card;
  const { q } = item;
  const { queue } = practice;
  const action = (label: string, icon: Icon, key: CardAction["key"], run: () => unknown) => ({ label, icon, key, run });
  const skip = action(translate("Skip"), SkipForwardOutlineIcon, "QueueSkip", () => practice.skip());
  // A read-only queue offers skipping and nothing else, still in the shape of groups, so callers
  // need no special case.
  if (isReadOnlyQueue(practice.props)) return [[skip]];
  // A page opened as a document goes straight to tagAsEditLater, without the question. Otherwise
  // the line is tagged only once a message with at least one character comes back; leaving the
  // question empty changes nothing.
  const editLaterWithNote = async () => {
    // It is refused, and what was written for it would be lost.
    if (isOpenedAsPage(q)) return tagAsEditLater(item, queue);
    // The question is placed at the card's own element. If that isn't in the page, the body stands
    // in, so there is still a rectangle to anchor to.
    const face = document.querySelector(`[data-queue-card="${item.cardId}"]`) ?? document.body;
    // A message that was taken back for this card is handed to the question again, looked up by
    // the card's id.
    const before = laterMessagesTakenBack.get(item.cardId);
    const question = { anchor: face.getBoundingClientRect(), before, draft: `editLater.${item.cardId}` };
    const message = await askForLaterMessage(question);
    if (message?.length) await tagAsEditLater(item, queue, message);
  };
  // In a queue with a sub-queue whose deck can be found, the path from the line to that deck is
  // opened. With no subQueueId, or no deck found for it, the popup of ancestors opens instead.
  // Cards can be disabled there, so the loader is asked to drop done cards in both cases.
  const viewAncestors = async () => {
    const { knowledgeBaseId, subQueueId } = practice.props;
    const deck = subQueueId ? await getZibCollection(knowledgeBaseId).findOneAsync(subQueueId) : undefined;
    if (deck) await (await import("../../schedules/card_path.tsx")).openCardPath(q, deck);
    else await viewOrDisableAncestors(q);
    queue.queueLoader.removeDoneCards();
  };
  const manageSRSData = async () => {
    const { openSrsDataEditor } = await import("../../schedules/srs_data_editor.tsx");
    // Paused cards are asked for too, or the schedule of a paused one could not be changed. Of the
    // line's cards only the one on screen is kept, as a line can have several, such as forward and
    // backward.
    const cards = (await q.getCards({ ignorePausing: true })).filter(({ _id }) => _id === item.cardId);
    openSrsDataEditor(cards, async (write) => {
      // The loader hears of the card only after the guarded write has finished. The other way
      // round it could judge the card by its old schedule.
      await writeGuarantee("manageSRSData", write);
      queue.queueLoader.removeDoneCards(new Set([item.cardId]));
    });
  };
  const report = async () => {
    const question = {
      draft: `reportedCard.${item.cardId}`,
      title: translate("Report an issue with this card"),
      acceptButtonLabel: translate("Report the issue"),
    };
    const description = await askForText(question);
    // The draft is emptied only when a description was given and the report succeeded. After a
    // refusal or a failure the text is still there for another try.
    if (description && (await reportCurriculumCard(item, description))) keptDraft("draft", question.draft).set("");
  };
  // Returns a function instead of running at once, so that each of the four table entries can pass
  // its own part as its run.
  const ofTable = (part: PartOfTable) => () => toggleTableCardPractice(item, queue, part);
  // Asking backwards is offered only on a forward card whose backward card isn't enabled yet;
  // elsewhere the entry would have nothing to add.
  const isOneWay = item.cardType === FORWARD_CARD_TYPE && !q.isCardTypeEnabledAndZibEnabled(BACKWARD_CARD_TYPE);
  // A cell of a table gets four entries, for cell, row, column and table, where other cards get
  // two, for card and line. The first entry of either set holds the QueuePractice shortcut, so the
  // key means the narrowest choice in both.
  const groups = [
    [
      skip,
      action(translate("Edit"), EditBoxIcon, "QueueEditNow", () => practice.editNow()),
      action(translate("Edit later"), MarkAsEditLaterIcon, "QueueEditLater", () => tagAsEditLater(item, queue)),
      action(
        translate("Edit later, with a note…"),
        MarkAsEditLaterWithMessageIcon,
        "QueueEditLaterWithMessage",
        editLaterWithNote,
      ),
      action(translate("Add a tag…"), TagIcon, "QueueAddTag", () => tagChooser().showSetTagPopup([q._id])),
      featureSwitch(typeInAnswer, TextCursorIcon, q),
      featureSwitch(textToSpeech, TextToSpeechIcon, q),
      action(translate("Change its schedule…"), CalendarAltIcon, undefined, manageSRSData),
      isOneWay &&
        action(translate("Ask backwards too"), ArrowBothIcon, "QueuePracticeBackwards", () =>
          practiceBackwardsToo(item),
        ),
    ],
    [
      action(translate("Look at its document"), EyeOpenIcon, "QueuePreview", () => lookAtDocument(item)),
      action(translate("Open in its document"), OpenInEditorIcon, "QueueGoToZib", () => q.goToZib()),
      !!q.parent && action(translate("Where it is…"), ListIcon, "QueueViewAncestors", viewAncestors),
      action(translate("Information"), InfoIcon, "QueueViewMetadata", () => q.viewZibMetadata()),
      !!curriculumCardOf(q) && action(translate("Report an issue with this card"), FlagIcon, undefined, report),
    ],
    [
      ...(item.cluster?.table
        ? [
            action(translate("Don't practice this cell"), DisableFlashcardIcon, "QueuePractice", ofTable("cell")),
            action(translate("Don't practice this row"), PauseThickerIcon, undefined, ofTable("row")),
            action(translate("Don't practice this column"), PauseThickerIcon, undefined, ofTable("column")),
            action(translate("Don't practice this table"), TableIcon, undefined, ofTable("table")),
          ]
        : [
            action(translate("Don't practice this card"), DisableFlashcardIcon, "QueuePractice", () =>
              toggleCurrentCardPractice(item, queue),
            ),
            action(translate("Don't practice this line"), PauseThickerIcon, undefined, () =>
              setCurrentZibForget(item, queue),
            ),
          ]),
      !!item.examDeck && isGlobalQueue(practice.props) && leavingExam(item.examDeck, queue),
      !!q.ancestorThatIsADocument() &&
        action(translate("Don't practice this document…"), FolderOneIcon, undefined, () =>
          disableDescendantCards(item, queue),
        ),
    ],
  ];
  // Compares with false exactly, which is why the conditions above are turned into booleans with a
  // double negation: an undefined or null from a missing parent or deck would pass this filter and
  // end up as an entry.
  return groups.map((group) => group.filter((each) => each !== false));
}

/** What was marked in a source is looked at there, where the words around it stand: beside the card, if there is room. */
async function lookAtDocument({ cardType, q }: CardItem): Promise<void> {
  // An occlusion card skips the passages and opens its line in the popup.
  if (isOcclusionCard(q, cardType)) return q.goToZibInPopup();
  const { show } = passagesBesideCards();
  // The view beside the cards is used if it is registered, else the passages are opened directly.
  // Either one answers with a falsy value when it could not show the line, and then the popup
  // takes over.
  if (!(await (show ? show(q._id) : passages().open(q)))) await q.goToZibInPopup();
}

/** Exams come first. Who wants to practise other things need not finish them before. */
function leavingExam(exam: ZibObject, queue: QueueController): CardAction {
  // An empty exam name counts as none, so the label never has a gap in it.
  const examName = exam.getExamName() || translate("your exam");
  return {
    label: translate("Leave {{examName}} for today", { examName }),
    icon: ExamPadFilledIcon,
    async run() {
      // The leave is recorded before the exam's cards go from the queue. If recording fails, they
      // stay in it.
      await leaveExamForToday(exam._id, exam.owner);
      queue.removeCardsOfExam(exam._id);
    },
  };
}

function featureSwitch(feature: CardFeature, icon: Icon, zib: ZibObject): CardAction {
  // Read once, when the action is built, and used both for the switch and for what run does. An
  // action kept after the feature was switched would repeat the old choice, so the groups must be
  // built afresh each time they are shown.
  const isOn = feature.isOnFor(zib);
  return {
    label: feature.name,
    icon,
    isOn,
    // Switching off happens at once, while switching on first asks for which cards.
    run: () => (isOn ? switchOff(feature, zib) : openFeatureScope(feature, zib)),
  };
}
