import { type ReactElement, useEffect, useState } from "react";
import type { CoveredDrawingProps } from "#client/editor/images/needs.ts";
import "#client/model/payloads/drawing_items.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { sourceViews } from "#client/ui/registries/source_views.ts";
import { useIsDarkMode } from "#client/ui/theme/dark_mode.ts";
import { compareZOrder, type DrawingItem, readItem } from "../items/drawing_item.ts";
import { drawnBox } from "../items/item_box.ts";
import { type ExtraDrawingInfo, pageRects } from "../items/pages.ts";
import { type Box, boxAround, doBoxesMeet } from "../items/points.ts";
import { itemsToSvg } from "../render/svg_markup.ts";
import { placeInPart } from "./areas.ts";
import { PictureCovers, placeOfAsked } from "./covered_picture.tsx";
import { PractisedPicture } from "./practised_picture.tsx";

/** So much of the page is seen around what is asked for, in units. */
const AROUND = { x: 220, y: 120 };

const PIXELS_A_UNIT = 2;

/** The part of a handwritten page, or of one of a PDF, that a card asks for. */
export function CoveredDrawing({ zib, clozeId, isRevealed, hidesOthers }: CoveredDrawingProps): ReactElement | null {
  const [items, setItems] = useState<readonly DrawingItem[]>();
  // A PDF is white paper, whatever the theme.
  const isDark = useIsDarkMode() && zib.isDrawing();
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
      {!zib.isDrawing() && <PdfPagesBehind pdf={zib} part={part} />}
      <img
        className="relative"
        src={`data:image/svg+xml;charset=utf-8,${encodeURIComponent(itemsToSvg(seen, part, { isDark }))}`}
        alt=""
      />
      <PictureCovers areas={covers} part={part} practice={{ clozeId, isRevealed, hidesOthers }} />
    </PractisedPicture>
  );
}

function PdfPagesBehind({ pdf, part }: { pdf: ZibObject; part: Box }): ReactElement {
  const { pagesInfo } = pdf.getExtraDrawingInfo() as ExtraDrawingInfo;
  return (
    <>
      {pageRects(pagesInfo).map((page, i) => {
        const { pdfPageNumber } = pagesInfo[i]!;
        if (!pdfPageNumber || !doBoxesMeet(page, part)) return null;
        return <PdfPage key={pdfPageNumber} {...{ pdf, pdfPageNumber, page, part }} />;
      })}
    </>
  );
}

interface PdfPageProps {
  pdf: ZibObject;
  pdfPageNumber: number;
  page: Box;
  part: Box;
}

function PdfPage({ pdf, pdfPageNumber, page, part }: PdfPageProps): ReactElement | null {
  const [address, setAddress] = useState<string>();
  const width = Math.round(page.width * PIXELS_A_UNIT);
  useEffect(() => {
    void sourceViews.viewOf(pdf, undefined)?.pictureOf?.(pdf, width, pdfPageNumber).then(setAddress);
  }, [pdf, width, pdfPageNumber]);
  if (!address) return null;
  return <img src={address} alt="" className="absolute max-w-none" style={placeInPart(page, part)} />;
}
