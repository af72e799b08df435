/*
 * Offers AI tools for a handwritten drawing from one button: conversion to text, flashcards, a
 * quiz and a lesson. Flags worked out reactively from settings and from what AI may read decide
 * whether the button is there and which entries it has. The entries are built at each press, so
 * that the pages in view are those of that moment. Text, cards and quiz go to the handwriting
 * popup with a purpose, while the lesson marks the drawing and opens by itself.
 */
import { type MouseEvent, type ReactElement, useEffect, useState } from "react";
import { mayUseAi } from "#client/ai_calls/calls/may_use_ai.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { translate } from "#client/runtime/translate.ts";
import { toDataUrl } from "#client/runtime/values/data_url.ts";
import { AiFeature, enableAIFeatures } from "#client/settings/ai_features.ts";
import { createSetting } from "#client/settings/setting_definition.ts";
import { drawingToolbarPosition } from "#client/settings/toolbar_positions.ts";
import { UserDataStore } from "#client/settings/user_data_store.ts";
import { SettingSyncType } from "#client/storage/documents/settings_stores.ts";
import { isLocalKnowledgeBase } from "#client/storage/ids/knowledge_base_id.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { Tooltip } from "#client/ui/controls/tooltip.tsx";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { useResizeObserver } from "#client/ui/hooks/use_resize_observer.ts";
import { CreateCardAiIcon } from "#client/ui/icons/icons.ts";
import { showMenu } from "#client/ui/popups/context_menu.tsx";
import type { MenuEntry } from "#client/ui/popups/menu.tsx";
import { Env } from "#libs/shared/env.ts";
import type { DrawingCanvasController } from "../canvas/controller.ts";
import { picturesOfCanvas } from "../export/canvas_pictures.ts";
import { toPng } from "../export/export_canvas.ts";
import { doBoxesMeet } from "../items/points.ts";
import { cardGeneration, lessonsOnText } from "../needs.ts";
import { openHandwritingPopup } from "./handwriting_popup.tsx";

const { HandwrittenDocument } = BuiltInPowerupCode;
const { EnableLearnThisUI } = PowerupSlotCodes.HandwrittenDocument;

/**
 * Set by a press on the button. Until then the label is bold and purple, which on a phone it stays
 * afterwards too.
 */
const hasUsedDrawingAILearningToolsButton = createSetting<boolean>({
  key: "hasUsedDrawingAILearningToolsButton",
  syncType: SettingSyncType.Sync,
  defaultValue: false,
});

interface HandwritingMenuProps {
  controller: DrawingCanvasController;
  document: ZibObject;
}

/** What AI makes of handwriting. Not there without AI, nor for notes that are not to leave this computer. */
export function HandwritingMenu({ controller, document }: HandwritingMenuProps): ReactElement | null {
  const { isOffered, isNew, hasFlashcards, hasLesson, hasCards, hasQuiz } = useReactive(
    () => {
      // Cards and quiz need the same generator and both go when it cannot be opened. The quiz does
      // not depend on the flashcard setting, as cards and lesson do.
      const canMakeCards = cardGeneration().open !== undefined;
      const hasFlashcards = UserDataStore.enableFlashcardFeatures.get();
      return {
        isOffered: !isLocalKnowledgeBase(document.owner) && mayUseAi([document]),
        isNew: !hasUsedDrawingAILearningToolsButton.get(),
        hasFlashcards,
        hasLesson: lessonsOnText().open !== undefined && hasFlashcards && enableAIFeatures(AiFeature.LearnPDF),
        hasCards: canMakeCards && hasFlashcards && enableAIFeatures(AiFeature.MagicCopyPasteFlashcards),
        hasQuiz: canMakeCards && enableAIFeatures(AiFeature.QuizQuestionGeneration),
      };
    },
    [document],
    "HandwritingMenu",
  );
  const isBesideColumn = ["left", "right"].includes(drawingToolbarPosition.useHook());
  // The width of the canvas, not of the button. It is followed on resizing because the length of
  // the label depends on it.
  const [width, setWidth] = useState(controller.element.offsetWidth);
  useResizeObserver(controller.element, () => setWidth(controller.element.offsetWidth));
  // Stands below the hooks, because React needs the same hooks in the same order at each render.
  if (!isOffered) return null;
  // Conversion to text is there whenever the button is; the other entries depend on their flags.
  const entries = (): MenuEntry[] => {
    const job = { controller, document };
    return [
      ...(hasLesson ? [{ label: translate("Learn With AI Tutor"), action: () => void learn(document) }] : []),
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
                  // A job without pages reads the entire document.
                  action: () => openHandwritingPopup({ ...job, purpose: "flashcards" }),
                },
                ...pagesInView(controller).map((page) => ({
                  label: translate("Page {{pageNumber,number}}", { pageNumber: page + 1 }),
                  description: translate("Currently visible"),
                  end: <PagePicture controller={controller} page={page} />,
                  // Pages count from 0 here and from 1 in the label: "Page 3" asks for pages [2].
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
  const name = hasFlashcards ? translate("AI Learning Tools") : translate("AI Tools");
  // Beside a column the width counts as 0, which leaves the icon alone, except on a phone, where
  // the label does not depend on width. Without a label the tooltip gives the name.
  const label = labelFor(isBesideColumn ? 0 : width, name, hasFlashcards);
  const open = ({ currentTarget }: MouseEvent<HTMLElement>) => {
    // Not awaited, so the menu opens at once.
    void hasUsedDrawingAILearningToolsButton.set(true);
    showMenu(currentTarget, [{ heading: name }, ...entries()]);
  };
  return (
    <div className={`shrink-0 ${isBesideColumn ? "mt-2" : "ms-2 self-center"}`}>
      <Tooltip label={name} disabled={label !== undefined}>
        <Button
          startEnhancer={isBesideColumn && Env.mobile.mode.isPhone ? undefined : CreateCardAiIcon}
          aria-label={name}
          className={`${isBesideColumn ? "w-[38px] px-0!" : ""} ${isNew || Env.mobile.mode.isPhone ? "font-bold text-(--hue-purple)!" : ""}`}
          data-test="Drawing AI Tools"
          onClick={open}
        >
          {label}
        </Button>
      </Tooltip>
    </div>
  );
}

/** The icon alone where there is little room. */
function labelFor(width: number, name: string, hasFlashcards: boolean): string | undefined {
  if (Env.mobile.mode.isPhone) return translate("AI");
  // The name without flashcards is shorter and fits sooner. At 650 it is shown in full, while with
  // flashcards "Learn Tools" stands there until the width is above 700. At 600 or less there is no
  // label.
  if (width > 700 || (width > 600 && !hasFlashcards)) return name;
  return width > 600 ? translate("Learn Tools") : undefined;
}

/** The drawing is a source from now on, also after the next start. */
async function learn(drawing: ZibObject): Promise<void> {
  // Awaited first, so that the lesson opens on a drawing that is already marked. If this write
  // fails, no lesson opens.
  await drawing.setPowerupProperty(HandwrittenDocument, EnableLearnThisUI, ["true"]);
  await lessonsOnText().open?.(drawing);
}

/**
 * Indexes from 0 of the pages that meet the visible part of the canvas. A canvas without pages
 * gives none, and the menu then offers the entire document alone.
 */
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
  // The tighter side decides, so the proportions stay. For a page of 850 by 1100 the choice is
  // between 0.0588 and 0.0564; the smaller one gives about 48 by 62 pixels.
  const scale = box ? Math.min(MOST_WIDTH / box.width, MOST_HEIGHT / box.height) : 0;
  // biome-ignore lint/correctness/useExhaustiveDependencies: it is drawn once, when the menu opens
  useEffect(() => {
    // The menu may close while the picture is still being drawn; the result is then dropped.
    let isGone = false;
    const draw = async () => {
      if (!box) return;
      await controller.whenLoaded;
      // Read outside of tracking, as the picture is drawn once and does not follow the theme.
      const isDark = Tracker.nonreactive(() => controller.isDark());
      const [svg] = await picturesOfCanvas(controller, [box], { isDark });
      // Drawn in device pixels to stay sharp: at a ratio of 2, a picture shown at 48 by 62 has
      // about 96 by 124.
      const picture = await toDataUrl(await toPng(svg!, box, isDark, scale * devicePixelRatio));
      if (!isGone) setUrl(picture);
    };
    // A failure is only logged, and the frame stays empty. It has its size from the start, so the
    // menu does not move when a picture arrives.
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
