import type { ReactElement } from "react";
import { mayUseAi } from "#client/ai_calls/calls/may_use_ai.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { translate } from "#client/runtime/translate.ts";
import { AiFeature, enableAIFeatures } from "#client/settings/ai_features.ts";
import { UserDataStore } from "#client/settings/user_data_store.ts";
import { isLocalKnowledgeBase } from "#client/storage/ids/knowledge_base_id.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { CreateCardAiIcon } from "#client/ui/icons/icons.ts";
import { showMenu } from "#client/ui/popups/context_menu.tsx";
import type { MenuEntry } from "#client/ui/popups/menu.tsx";
import type { DrawingCanvasController } from "../canvas/controller.ts";
import { cardGeneration } from "../needs.ts";
import { openHandwritingPopup } from "./handwriting_popup.tsx";

interface HandwritingMenuProps {
  controller: DrawingCanvasController;
  document: ZibObject;
}

/** What AI makes of handwriting. Not there without AI, nor for notes that are not to leave this computer. */
export function HandwritingMenu({ controller, document }: HandwritingMenuProps): ReactElement | null {
  const { isOffered, hasCards, hasQuiz } = useReactive(
    () => {
      const canMakeCards = cardGeneration().open !== undefined;
      return {
        isOffered: !isLocalKnowledgeBase(document.owner) && mayUseAi([document]),
        hasCards:
          canMakeCards &&
          UserDataStore.enableFlashcardFeatures.get() &&
          enableAIFeatures(AiFeature.MagicCopyPasteFlashcards),
        hasQuiz: canMakeCards && enableAIFeatures(AiFeature.QuizQuestionGeneration),
      };
    },
    [document],
    "HandwritingMenu",
  );
  if (!isOffered) return null;
  const entries = (): MenuEntry[] => {
    const page = controller.pageManager.getCurrentVisiblePageIndex();
    const job = { controller, document };
    return [
      { label: translate("Convert to Text"), action: () => openHandwritingPopup({ ...job, purpose: "text" }) },
      ...(hasCards
        ? [
            {
              label: translate("AI Flashcards"),
              options: [
                { heading: translate("Generate Flashcards For") },
                {
                  label: translate("Entire Document"),
                  action: () => openHandwritingPopup({ ...job, purpose: "flashcards" }),
                },
                {
                  label: translate("Page {{pageNumber,number}}", { pageNumber: page + 1 }),
                  action: () => openHandwritingPopup({ ...job, pages: [page], purpose: "flashcards" }),
                },
              ],
            },
          ]
        : []),
      ...(hasQuiz
        ? [{ label: translate("AI Quiz"), action: () => openHandwritingPopup({ ...job, purpose: "quiz" }) }]
        : []),
    ];
  };
  return (
    <div className="absolute top-4 right-4 group-data-has-controls/pane:top-11">
      <Button
        startEnhancer={CreateCardAiIcon}
        data-test="Drawing AI Tools"
        onClick={({ currentTarget }) => showMenu(currentTarget, entries())}
      >
        {translate("AI Tools")}
      </Button>
    </div>
  );
}
