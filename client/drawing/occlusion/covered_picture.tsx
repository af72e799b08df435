import type { ReactElement } from "react";
import type { CoveredPictureProps } from "#client/editor/images/needs.ts";
import { addressOfFile } from "#client/model/files/stored_files.ts";
import { clozeOrderForImageElement } from "#client/model/rich_text/clozes.ts";
import type { DrawingItem } from "../items/drawing_item.ts";
import type { Box } from "../items/points.ts";
import { areasOfImage, boundsOfImage, coversFor, type Practice } from "./areas.ts";
import "./occlusion.css";

/** The picture of a card, with what is asked for covered. */
export function CoveredPicture({ image, clozeId, isRevealed, hidesOthers }: CoveredPictureProps): ReactElement {
  const { width, height } = boundsOfImage(image);
  const order = image.practiceInOrder ? clozeOrderForImageElement(image) : undefined;
  return (
    <span
      className="practised-picture"
      style={{ aspectRatio: `${width} / ${height}`, width: image.percent ? `${image.percent}%` : width }}
    >
      <img src={addressOfFile(image.url)} alt={image.title ?? ""} referrerPolicy="no-referrer" draggable={false} />
      <PictureCovers
        areas={areasOfImage(image)}
        part={{ x: 0, y: 0, width, height }}
        practice={{ clozeId, order, isRevealed, hidesOthers }}
      />
    </span>
  );
}

interface PictureCoversProps {
  areas: readonly DrawingItem[];
  /** What of their canvas is seen. */
  part: Box;
  practice: Practice;
}

export function PictureCovers({ areas, part, practice }: PictureCoversProps): ReactElement {
  return (
    <>
      {coversFor(areas, practice).map(({ area, look, label }) => (
        <span
          key={area._id}
          data-look={look}
          className="practised-cover"
          style={{
            left: `${(100 * (area.x - part.x)) / part.width}%`,
            top: `${(100 * (area.y - part.y)) / part.height}%`,
            width: `${(100 * area.width) / part.width}%`,
            height: `${(100 * area.height) / part.height}%`,
            rotate: `${area.rotation}rad`,
          }}
        >
          {label}
        </span>
      ))}
    </>
  );
}
