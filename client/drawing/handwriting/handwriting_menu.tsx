import { type ReactElement, useEffect, useState } from "react";
import { mayUseAi } from "#client/ai_calls/calls/may_use_ai.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { toDataUrl } from "#client/runtime/data_url.ts";
import { Tracker } from "#client/runtime/tracker.ts";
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
import { picturesOfCanvas } from "../export/canvas_pictures.ts";
import { toPng } from "../export/export_canvas.ts";
import { doBoxesMeet } from "../items/points.ts";
import { cardGeneration, lessonsOnText } from "../needs.ts";
import { openHandwritingPopup } from "./handwriting_popup.tsx";
import { findTextNotes } from "./text_notes.ts";

interface HandwritingMenuProps {
  controller: DrawingCanvasController;
  document: ZibObject;
}

/** What AI makes of handwriting. Not there without AI, nor for notes that are not to leave this computer. */
export function HandwritingMenu({ controller, document }: HandwritingMenuProps): ReactElement | null {
  const { isOffered, hasLesson, hasCards, hasQuiz } = useReactive(
    () => {
      const canMakeCards = cardGeneration().open !== undefined;
      const hasFlashcards = UserDataStore.enableFlashcardFeatures.get();
      return {
        isOffered: !isLocalKnowledgeBase(document.owner) && mayUseAi([document]),
        hasLesson: lessonsOnText().open !== undefined && hasFlashcards && enableAIFeatures(AiFeature.LearnPDF),
        hasCards: canMakeCards && hasFlashcards && enableAIFeatures(AiFeature.MagicCopyPasteFlashcards),
        hasQuiz: canMakeCards && enableAIFeatures(AiFeature.QuizQuestionGeneration),
      };
    },
    [document],
    "HandwritingMenu",
  );
  if (!isOffered) return null;
  const entries = (): MenuEntry[] => {
    const job = { controller, document };
    return [
      ...(hasLesson ? [{ label: translate("Learn With AI Tutor"), action: () => void learn(job) }] : []),
      { label: translate("Convert to Text"), action: () => openHandwritingPopup({ ...job, purpose: "text" }) },
      ...(hasCards
        ? [
            {
              label: translate("AI Flashcards"),
              options: [
                { heading: translate("Generate Flashcards For") },
                {
                  label: translate("Entire Document"),
                  description: translate("All pages"),
                  end: <PagePicture controller={controller} page={0} />,
                  action: () => openHandwritingPopup({ ...job, purpose: "flashcards" }),
                },
                ...pagesInView(controller).map((page) => ({
                  label: translate("Page {{pageNumber,number}}", { pageNumber: page + 1 }),
                  description: translate("Currently visible"),
                  end: <PagePicture controller={controller} page={page} />,
                  action: () => openHandwritingPopup({ ...job, pages: [page], purpose: "flashcards" }),
                })),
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

/** A lesson needs text. What has been read once is not read again. */
async function learn(job: HandwritingMenuProps): Promise<void> {
  const notes = await findTextNotes(job.document);
  if (notes && (await notes.childrenZibAsync()).length > 0) await lessonsOnText().open?.(notes);
  else openHandwritingPopup({ ...job, purpose: "lesson" });
}

function pagesInView(controller: DrawingCanvasController): number[] {
  const view = controller.zoomModule.getVisibleWorkspaceRect();
  return controller.getBoundedPagesWorkspaceFrameRects().flatMap((box, page) => (doBoxesMeet(box, view) ? page : []));
}

const MOST_WIDTH = 50;
const MOST_HEIGHT = 62;

/** Small, to know a page by. Nothing on a canvas without pages. */
function PagePicture({ controller, page }: { controller: DrawingCanvasController; page: number }): ReactElement | null {
  const [url, setUrl] = useState<string>();
  const box = controller.pageManager.getPageRect(page);
  const scale = box ? Math.min(MOST_WIDTH / box.width, MOST_HEIGHT / box.height) : 0;
  // biome-ignore lint/correctness/useExhaustiveDependencies: it is drawn once, when the menu opens
  useEffect(() => {
    let isGone = false;
    const draw = async () => {
      if (!box) return;
      await controller.whenLoaded;
      const isDark = Tracker.nonreactive(() => controller.isDark());
      const [svg] = await picturesOfCanvas(controller, [box], { isDark });
      const picture = await toDataUrl(await toPng(svg!, box, isDark, scale * devicePixelRatio));
      if (!isGone) setUrl(picture);
    };
    draw().catch((error) => console.error("Failed to generate thumbnail:", error));
    return () => {
      isGone = true;
    };
  }, []);
  if (!box) return null;
  return (
    <span className="shrink-0 overflow-hidden border" style={{ width: box.width * scale, height: box.height * scale }}>
      {url && <img src={url} alt="" className="size-full" />}
    </span>
  );
}
