/*
 * Shows a picture with the asked places covered: the photo if there is one, the ink over it, then
 * the covers. practiceOfImage gives the areas and how they are practised; from these follows the
 * part of the canvas to show, and ink, covers and the asked place are all worked out relative to
 * that part. placeOfAsked and PictureCovers need just areas and a part, so handwritten pages and
 * PDFs use them as well.
 */
import { type CSSProperties, type ReactElement, useEffect, useRef } from "react";
import { cropOf, viewBoxOfImage } from "#client/editor/images/image_element.ts";
import type { CoveredPictureProps } from "#client/editor/images/needs.ts";
import { addressOfFile } from "#client/model/files/stored_files.ts";
import { bringImageFile } from "#client/model/files/stored_images.ts";
import type { Picture } from "#client/model/payloads/pictures.ts";
import { isRichTextImageItem } from "#client/model/rich_text/elements.ts";
import type { DrawingItem } from "../items/drawing_item.ts";
import { drawnBox } from "../items/item_box.ts";
import { type Box, boxAround, doBoxesMeet } from "../items/points.ts";
import {
  boundsOfImage,
  coversFor,
  type Practice,
  pathOfTape,
  placeInPart,
  practiceOfImage,
  seenPartOf,
} from "./areas.ts";
import { showImageInk } from "./image_ink.ts";
import { PractisedPicture } from "./practised_picture.tsx";

/** The picture of a card, with what is asked for covered. */
export function CoveredPicture(card: CoveredPictureProps): ReactElement {
  const { image, clozeId } = card;
  const { areas, practice, zoomsToAsked } = practiceOfImage(card);
  const seen = seenPartOf(image);
  // What the card asks for may have been cropped away.
  const isCropped = areas.some((area) => area.occlusionCard?.cId === clozeId && doBoxesMeet(area, seen));
  // The crop holds as long as an asked area still meets what is seen. If none does, the whole
  // picture is shown from its origin, since the card could not be answered otherwise.
  const part = isCropped ? seen : { x: 0, y: 0, ...boundsOfImage(image) };
  const { width, height } = part;
  // Undefined for a drawing, which then gets no img element and a line width in pixels instead of
  // percent.
  const photo = isRichTextImageItem(image) ? image : undefined;
  return (
    <PractisedPicture
      width={width}
      height={height}
      lineWidth={photo?.percent ? `${photo.percent}%` : width}
      asked={placeOfAsked(areas, clozeId, part)}
      zoomsToAsked={zoomsToAsked}
      className={photo ? "" : "is-drawing"}
    >
      {photo && (
        <img
          src={addressOfFile(photo.url)}
          alt={photo.title ?? ""}
          referrerPolicy="no-referrer"
          draggable={false}
          style={{ objectViewBox: isCropped ? viewBoxOfImage(photo) : "" } as CSSProperties}
          onError={({ currentTarget }) => void bringImageFile(currentTarget, photo.url)}
        />
      )}
      <ImageInk image={image} part={part} />
      <span className={`absolute inset-0 ${photo && cropOf(photo) ? "overflow-clip" : ""}`}>
        <PictureCovers areas={areas} part={part} practice={practice} />
      </span>
    </PractisedPicture>
  );
}

function ImageInk({ image, part }: { image: Picture; part: Box }): ReactElement {
  // showImageInk fills this element itself, outside of what React renders, and what it returns
  // serves as the cleanup of the effect. The part can be a new object at each render with the same
  // numbers; as a dependency it would have the ink drawn again each time.
  const place = useRef<HTMLSpanElement>(null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the part is one of the image
  useEffect(() => showImageInk(place.current!, image, part), [image]);
  return <span ref={place} className="image-ink" />;
}

/** In parts of what is seen. */
export function placeOfAsked(areas: readonly DrawingItem[], clozeId: string, part: Box): Box | undefined {
  // Several areas can share one card id, and the box goes around all of them. Without a match
  // there is no box, and so no place.
  const box = boxAround(areas.filter(({ occlusionCard }) => occlusionCard?.cId === clozeId).map(drawnBox));
  if (!box) return undefined;
  const { width, height } = part;
  // For a part at x 100 with width 400, a box at x 200 with width 80 gives x 0.25 and width 0.2.
  // The result thus holds at whatever size the picture is displayed.
  return {
    x: (box.x - part.x) / width,
    y: (box.y - part.y) / height,
    width: box.width / width,
    height: box.height / height,
  };
}

interface PictureCoversProps {
  /**
   * In canvas coordinates, like the part; placeInPart relates the two.
   */
  areas: readonly DrawingItem[];
  /** What of their canvas is seen. */
  part: Box;
  practice: Practice;
}

export function PictureCovers({ areas, part, practice }: PictureCoversProps): ReactElement {
  // coversFor decides which areas appear, with which look and label. The rotation is in radians
  // and is set apart from the place.
  return (
    <>
      {coversFor(areas, practice).map(({ area, look, label }) => {
        // Where an area has a tape path, that is drawn in the area's own units. The viewBox has
        // the area's size and the aspect ratio is not kept, so the path stretches with the span.
        const tape = pathOfTape(area);
        return (
          <span
            key={area._id}
            data-look={look}
            className={`practised-cover ${tape ? "is-tape" : ""}`}
            style={{ ...placeInPart(area, part), rotate: `${area.rotation}rad` }}
          >
            {tape && (
              <svg aria-hidden viewBox={`0 0 ${area.width} ${area.height}`} preserveAspectRatio="none">
                <path d={tape} />
              </svg>
            )}
            {label}
          </span>
        );
      })}
    </>
  );
}
