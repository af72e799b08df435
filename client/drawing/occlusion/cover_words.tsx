/*
 * Has a model find the words in a picture and lays a rectangular cover, with a card id of its own,
 * over each label found. A press gets the image and its address, runs the prompt, has
 * readDetectedText turn the answer into boxes, moves these to their place on the canvas and hands
 * them to addCovers. A failure at any of these steps ends in the same catch, with one message for
 * the user.
 */
import { type ReactElement, useState } from "react";
import { mayUseAi } from "#client/ai_calls/calls/may_use_ai.ts";
import { runAIPromptCallAsync } from "#client/ai_calls/calls/prompt_runner.ts";
import { addressOfImageForAi } from "#client/ai_calls/calls/sent_files.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import type { ImageElement } from "#client/records/rich_text.ts";
import { translate } from "#client/runtime/translate.ts";
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import { AiFeature } from "#client/settings/ai_features.ts";
import { generateId } from "#client/storage/ids/document_id.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { SparklesOneIcon } from "#client/ui/icons/icons.ts";
import { toast } from "#client/ui/popups/toast.ts";
import type { DrawingCanvasController } from "../canvas/controller.ts";
import type { ShapeItem } from "../items/drawing_item.ts";
import { doBoxesMeet, roundCoordinate } from "../items/points.ts";
import { seenPartOf } from "./areas.ts";
import { type DetectedTextBlock, readDetectedText } from "./detected_text.ts";

interface CoverWordsProps {
  controller: DrawingCanvasController;
  zib: ZibObject;
  /** As it is stored by then: what is cropped away asks for no card. */
  getImage(): ImageElement;
}

/** Covers every label of the picture at once. Only there with AI. */
export function CoverWordsButton({ controller, getImage, zib }: CoverWordsProps): ReactElement | null {
  const [isAsking, setAsking] = useState(false);
  const isOffered = useReactive(() => mayUseAi([zib], AiFeature.ImageOcclusion), [zib], "coverWords");
  if (!isOffered) return null;
  const cover = async () => {
    setAsking(true);
    try {
      const image = getImage();
      const url = await addressOfImageForAi(image, [zib]);
      // Thrown to reach the catch below: the user sees the general message there, and this text
      // goes to the console.
      if (!url) throw new Error("The server cannot see this picture.");
      const { output } = await runAIPromptCallAsync({
        promptName: "detect_text_blocks",
        promptVersion: 1,
        args: { url },
        aiArea: "Image",
        about: [zib],
      });
      // Places in the answer are relative to the part that is seen, while covers need canvas
      // coordinates. If the part begins at x 100, a block found at x 30 belongs at x 130.
      const part = seenPartOf(image);
      const found = readDetectedText(output, part).map((block) => ({
        ...block,
        x: part.x + block.x,
        y: part.y + block.y,
      }));
      // Zero has two causes: the answer held no usable block, or each block met a cover that was
      // there already. An answer with broken JSON throws instead and goes to the catch.
      const numAdded = addCovers(controller, found);
      if (numAdded === 0) toast.info(translate("No text was found here."));
    } catch (error) {
      console.warn("The words of a picture could not be found", error);
      toast.error(translate("No text was found in this picture."));
    } finally {
      // Runs after a failure too; otherwise the button would go on loading.
      setAsking(false);
    }
  };
  return (
    <Button startEnhancer={SparklesOneIcon} isLoading={isAsking} onClick={() => void cover()}>
      {translate("Cover all labels")}
    </Button>
  );
}

/** One step for undo. What is covered already stays as it is. */
function addCovers({ store, undoRedo }: DrawingCanvasController, blocks: readonly DetectedTextBlock[]): number {
  const covers = store.getItemsArray().filter(({ occlusionCard }) => occlusionCard);
  // Blocks are compared with the covers from before this press, not with each other. A second
  // press thus adds nothing where the first one left its covers.
  const free = blocks.filter((block) => !covers.some((cover) => doBoxesMeet(cover, block)));
  // Asked for once and then counted up, because the new items reach the store only after the whole
  // list is built. Starting at 12, three covers get 12, 13 and 14.
  let zIndex = store.getZIndexForNewItem();
  // Ends the step that may be open, so that undoing the covers leaves earlier changes alone.
  undoRedo.closeStep();
  store.addItems(
    free.map(
      ({ x, y, width, height, detectedText }): ShapeItem => ({
        _id: generateId(),
        type: "shape",
        shape: "rect",
        createdAt: currentTimeMs(),
        x: roundCoordinate(x),
        y: roundCoordinate(y),
        width: roundCoordinate(width),
        height: roundCoordinate(height),
        rotation: 0,
        opacity: 1,
        color: 0,
        thickness: 1,
        zIndex: zIndex++,
        occlusionCard: { cId: generateId(), detectedText },
      }),
    ),
  );
  // Without this, the next change could end up in the same step as the covers.
  undoRedo.closeStep();
  return free.length;
}
