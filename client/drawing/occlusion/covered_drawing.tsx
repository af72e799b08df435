import { type ReactElement, useEffect, useState } from "react";
import type { CoveredDrawingProps } from "#client/editor/images/needs.ts";
import "#client/model/payloads/drawing_items.ts";
import { useIsDarkMode } from "#client/ui/theme/dark_mode.ts";
import { compareZOrder, type DrawingItem, readItem } from "../items/drawing_item.ts";
import { drawnBox } from "../items/item_box.ts";
import { type Box, boxAround, doBoxesMeet } from "../items/points.ts";
import { itemsToSvg } from "../render/svg_markup.ts";
import { PictureCovers, placeOfAsked } from "./covered_picture.tsx";
import { PractisedPicture } from "./practised_picture.tsx";

/** So much of the page is seen around what is asked for, in units. */
const AROUND = { x: 220, y: 120 };

/** The part of a handwritten page that a card asks for. */
export function CoveredDrawing({ zib, clozeId, isRevealed, hidesOthers }: CoveredDrawingProps): ReactElement | null {
  const [items, setItems] = useState<readonly DrawingItem[]>();
  const isDark = useIsDarkMode();
  useEffect(() => {
    let isGone = false;
    void zib.getAllAliveDrawingItems().then((stored) => {
      if (!isGone) setItems(stored.flatMap((item) => readItem(item as never) ?? []).sort(compareZOrder));
    });
    return () => {
      isGone = true;
    };
  }, [zib]);

  const covers = items?.filter(({ occlusionCard }) => occlusionCard) ?? [];
  const asked = boxAround(covers.filter(({ occlusionCard }) => occlusionCard!.cId === clozeId).map(drawnBox));
  if (!items || !asked) return null;
  const part: Box = {
    x: asked.x - AROUND.x,
    y: asked.y - AROUND.y,
    width: asked.width + 2 * AROUND.x,
    height: asked.height + 2 * AROUND.y,
  };
  const seen = items.filter((item) => !item.occlusionCard && doBoxesMeet(drawnBox(item), part));
  return (
    <PractisedPicture
      width={part.width}
      height={part.height}
      asked={placeOfAsked(covers, clozeId, part)}
      className="is-drawing"
    >
      <img src={`data:image/svg+xml;charset=utf-8,${encodeURIComponent(itemsToSvg(seen, part, { isDark }))}`} alt="" />
      <PictureCovers areas={covers} part={part} practice={{ clozeId, isRevealed, hidesOthers }} />
    </PractisedPicture>
  );
}
