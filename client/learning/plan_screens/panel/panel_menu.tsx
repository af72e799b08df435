/*
 * Offers what can be done with a source and its plan from a menu, and carries out two of the
 * entries itself: copying the text and deleting what was generated. `PlanMenu` hands over a
 * function instead of a list, so `entriesFor` works out the entries from the settings and the plan
 * as they are when it is called. The quiz modules are imported only when an entry needs them,
 * while regenerating and resetting are left to `plan_actions.ts`.
 */
import type { ReactElement } from "react";
import { getZibCollection } from "#client/model/zib/zib_collection.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { RemoveReason } from "#client/records/remove_reason.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { translate } from "#client/runtime/translate.ts";
import { messageOf } from "#client/runtime/values/message_of.ts";
import { AiFeature, enableAIFeatures } from "#client/settings/ai_features.ts";
import { UserDataStore } from "#client/settings/user_data_store.ts";
import { IconButton } from "#client/ui/controls/button.tsx";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { SidebarMoreIcon } from "#client/ui/icons/icons.ts";
import { confirmUser } from "#client/ui/popups/confirm_user.tsx";
import { Menu, type MenuEntry } from "#client/ui/popups/menu.tsx";
import { toast } from "#client/ui/popups/toast.ts";
import { learningPlace } from "../../needs.ts";
import { getFileTextForSourceFile, nameOfSourceKind } from "../../plan/source_text/source_text.ts";
import { mergeLearnPdfState } from "../../plan/state/source_state.ts";
import { regenerateLearnPdfSummaries, resetLearnPdfStudyPlan } from "./plan_actions.ts";

/** In the bar above the panel. */
export function LearnPdfPanelActions(): ReactElement | null {
  // The same lookup as in the panel, so bar and panel follow one source. Without a source there is
  // no menu.
  const source = useReactive(() => learningPlace().currentSource(), [], "learningSource");
  return source ? <PlanMenu source={source} /> : null;
}

export function PlanMenu({ source }: { source: ZibObject }): ReactElement {
  return (
    <Menu options={() => entriesFor(source)} placement="bottom-end">
      <IconButton icon={SidebarMoreIcon} label={translate("Study plan")} />
    </Menu>
  );
}

function entriesFor(source: ZibObject): MenuEntry[] {
  const sourceType = nameOfSourceKind(source);
  // Read without tracking: the entries are a snapshot, and a change of the setting doesn't call
  // this function again.
  const canUseAi = Tracker.nonreactive(() => enableAIFeatures(AiFeature.LearnPDF));
  // Compared with `true`, so a setting that has no value yet counts as off.
  const isForDevelopers = Tracker.nonreactive(() => UserDataStore.devToolsOpen.get() === true);
  return [
    {
      label: translate("Copy {{sourceType}} text", { sourceType }),
      action: () => void copySourceTextToClipboard(source),
    },
    ...(canUseAi
      ? [
          {
            label: translate("Quiz on the whole {{sourceType}}", { sourceType }),
            action: async () =>
              (await import("../../quizzes/writing/source_quiz.ts")).generateQuizForEntireSource(source),
          },
          ...(mergeLearnPdfState(source._id, source)?.sectionOrder.length
            ? [
                {
                  label: translate("New practice quiz…"),
                  // Both this and the oral exam need a plan with at least one section. A missing
                  // state and a length of 0 alike leave them out.
                  action: async () => (await import("../../quizzes/setup/new_quiz.ts")).startNewQuiz(source._id),
                },
                {
                  label: translate("Oral exam"),
                  action: async () => (await import("../../quizzes/setup/new_quiz.ts")).startOralExam(source),
                },
              ]
            : []),
          {
            label: translate("Regenerate Summaries and Key Topics"),
            action: () => void regenerateLearnPdfSummaries(source),
          },
          { label: translate("Reset Entire Study Plan"), action: () => void resetLearnPdfStudyPlan(source) },
        ]
      : []),
    ...(isForDevelopers
      ? ([
          "divider",
          {
            label: translate("Delete all AI Learn info"),
            isDangerous: true,
            action: () => void deleteAllLearnInfo(source),
          },
        ] satisfies MenuEntry[])
      : []),
  ];
}

async function copySourceTextToClipboard(source: ZibObject): Promise<void> {
  const sourceType = nameOfSourceKind(source);
  try {
    // Page numbers are asked for with uploaded files only.
    const includePageNumbers = source.hasPowerup(BuiltInPowerupCode.UploadedFile);
    const text = await getFileTextForSourceFile(source, { htmlMode: "raw", includePageNumbers });
    // Text of nothing but white space counts as none. Returning here leaves the clipboard as it
    // was.
    if (!text.trim()) {
      toast.error(translate("No text found in {{sourceType}}", { sourceType }));
      return;
    }
    await navigator.clipboard.writeText(text);
    toast.success(translate("{{sourceType}} text copied to clipboard", { sourceType }));
  } catch (error) {
    // Reached both when the text can't be read and when the browser refuses the clipboard.
    toast.error(messageOf(error));
  }
}

/** Also the cards, which a reset keeps. */
async function deleteAllLearnInfo(source: ZibObject): Promise<void> {
  const question = translate(
    "Are you sure you want to delete all AI Learn info for this document? This deletes generated sections, quizzes, stored Learn PDF data, and generated flashcard Zib. This cannot be undone.",
  );
  // Nothing has been touched up to here, so a refusal changes nothing.
  if (!(await confirmUser(question, { buttonKind: "danger", acceptButtonLabel: translate("Delete") }))) return;
  const { AIGeneratedFlashcardSection, LearnPDFContent } = BuiltInPowerupCode;
  const { LEARN_PDF_CLASSIFICATION, LEARN_PDF_GENERATION, LEARN_PDF_STATE } = ZibFieldKeys;
  // The ids of the decks are gathered before `clear`, since afterwards the sections that name them
  // are gone. `?? []` drops a section without a deck: three sections of which one has none give
  // two ids. They come back as the result of the change.
  const deckIds = await source.changeLearningContent(({ exams, fields, sections }) => {
    const ids = [...sections.values()].flatMap(({ flashcardsDocZibId }) => flashcardsDocZibId ?? []);
    sections.clear();
    exams.clear();
    for (const field of [LEARN_PDF_CLASSIFICATION, LEARN_PDF_GENERATION, LEARN_PDF_STATE]) fields[field] = null;
    return ids;
  });
  // The decks are looked up by id in the owner's collection, whereas the holders of the content
  // are found among the children of the source.
  const decks = await getZibCollection(source.owner).findManyAsync(deckIds);
  const holders = (await source.childrenZibAsync()).filter((child) => child.hasPowerup(LearnPDFContent));
  // A deck goes only if it still carries the powerup of generated cards. A document that a section
  // merely points to is kept.
  const gone = [...holders, ...decks.filter((deck) => deck.hasPowerup(AIGeneratedFlashcardSection))];
  // Removed one after another and awaited, so the message of success comes after the last. The
  // user has already agreed above, hence no second question for a large deletion.
  for (const zib of gone) await zib.remove(RemoveReason.DeleteDocument, { skipLargeDeletionConfirmation: true });
  toast.success(translate("Deleted all AI Learn info"));
}
