/*
 * Shows the part of a drawing or PDF that one card asks about, in layers: PDF pages at the back,
 * the ink as SVG over them, the covers on top. The items are loaded first, then partForCard picks
 * the part, the covers and the settings from them; until that gives something, nothing is
 * rendered. The layers are all placed relative to the same part, which keeps them aligned.
 */
import { type ReactElement, useEffect, useState } from "react";
import type { CoveredDrawingProps } from "#client/editor/images/needs.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { useAsync } from "#client/ui/hooks/use_async.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { useIsDarkMode } from "#client/ui/theme/dark_mode.ts";
import type { DrawingItem } from "../items/drawing_item.ts";
import { type ExtraDrawingInfo, pageRects } from "../items/pages.ts";
import { type Box, doBoxesMeet } from "../items/points.ts";
import { itemsToSvg } from "../render/svg_markup.ts";
import { placeInPart } from "./areas.ts";
import { PictureCovers, placeOfAsked } from "./covered_picture.tsx";
import { documentsOnPart, itemsOnPages, partForCard, pictureOfPdfPage } from "./page_part.ts";
import { PractisedPicture } from "./practised_picture.tsx";

/** The part of a handwritten page, or of one of a PDF, that a card asks for. */
export function CoveredDrawing({ zib, clozeId, isRevealed, hidesOthers }: CoveredDrawingProps): ReactElement | null {
  // Undefined until the first load is done, which is not the same as a page without items.
  const [items, setItems] = useState<readonly DrawingItem[]>();
  // A PDF is white paper, whatever the theme.
  const isDark = useIsDarkMode() && zib.isDrawing();
  // Who has just drawn may practise before that is stored.
  const latest = useReactive(() => zib.reactOnUpdates() ?? zib, [zib], "CoveredDrawing");
  useEffect(() => {
    // Set when the note changes or the component goes away. A slow load for an older state then
    // cannot overwrite the items of a newer one.
    let isGone = false;
    void itemsOnPages(latest).then((stored) => {
      if (!isGone) setItems(stored);
    });
    return () => {
      isGone = true;
    };
  }, [latest]);

  const found = items && partForCard(items, clozeId, zib);
  // Hooks have to run in the same order at each render, so this stands before the early return and
  // takes an empty list while nothing is found. `found` follows from the three values listed,
  // which is why they are the dependencies.
  const documents = useAsync(() => documentsOnPart(found?.seen ?? [], zib), [items, clozeId, zib]);
  if (!found) return null;
  const { part, covers, seen, nodes, settings } = found;
  const documentOf = (zibId: string) => documents?.get(zibId);
  // A setting of the covers wins over that of the note, even when it is false.
  const practice = { clozeId, isRevealed, hidesOthers: settings.hideAllTestOne ?? hidesOthers };
  return (
    <PractisedPicture
      width={part.width}
      height={part.height}
      asked={placeOfAsked(covers, clozeId, part)}
      zoomsToAsked={settings.autoZoomInQueue}
      className="is-drawing"
    >
      {!zib.isDrawing() && <PdfPagesBehind pdf={zib} part={part} />}
      <span
        className="image-ink"
        // biome-ignore lint/security/noDangerouslySetInnerHtml: as a picture of its own, it would reach no images
        dangerouslySetInnerHTML={{
          __html: itemsToSvg(seen, part, { isDark, nodes, documentOf, hasFormulaStyles: true }),
        }}
      />
      <PictureCovers areas={covers} part={part} practice={practice} />
    </PractisedPicture>
  );
}

function PdfPagesBehind({ pdf, part }: { pdf: ZibObject; part: Box }): ReactElement {
  const { pagesInfo } = pdf.getExtraDrawingInfo() as ExtraDrawingInfo;
  return (
    <>
      {pageRects(pagesInfo).map((page, i) => {
        // The boxes and pagesInfo go by the same index.
        const { pdfPageNumber } = pagesInfo[i]!;
        // Pages without a PDF page number have no picture to fetch, and those outside the part
        // would not be seen, so no picture is asked for.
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
  useEffect(() => {
    // The picture is asked for by the width of the page, so a new width needs a new one.
    void pictureOfPdfPage(pdf, pdfPageNumber, page.width).then(setAddress);
  }, [pdf, page.width, pdfPageNumber]);
  if (!address) return null;
  // The page may be far larger than the part. max-w-none keeps a general width limit on images
  // from squeezing it, which would shift it against the ink.
  return <img src={address} alt="" className="absolute max-w-none" style={placeInPart(page, part)} />;
}
