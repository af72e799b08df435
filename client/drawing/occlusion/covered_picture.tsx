import type { ReactElement } from "react";
import type { CoveredPictureProps } from "#client/editor/images/needs.ts";
import { addressOfFile } from "#client/model/files/stored_files.ts";
import { clozeOrderForImageElement } from "#client/model/rich_text/clozes.ts";
import { areasOfImage, boundsOfImage, coversFor } from "./areas.ts";
import "./occlusion.css";

/** The picture of a card, with what is asked for covered. */
export function CoveredPicture({ image, clozeId, isRevealed, hidesOthers }: CoveredPictureProps): ReactElement {
  const { width, height } = boundsOfImage(image);
  const order = image.practiceInOrder ? clozeOrderForImageElement(image) : undefined;
  const covers = coversFor(areasOfImage(image), { clozeId, order, isRevealed, hidesOthers });
  return (
    <span
      className="practised-picture"
      style={{ aspectRatio: `${width} / ${height}`, width: image.percent ? `${image.percent}%` : width }}
    >
      <img src={addressOfFile(image.url)} alt={image.title ?? ""} referrerPolicy="no-referrer" draggable={false} />
      {covers.map(({ area, look, label }) => (
        <span
          key={area._id}
          data-look={look}
          className="practised-cover"
          style={{
            left: `${(100 * area.x) / width}%`,
            top: `${(100 * area.y) / height}%`,
            width: `${(100 * area.width) / width}%`,
            height: `${(100 * area.height) / height}%`,
            rotate: `${area.rotation}rad`,
          }}
        >
          {label}
        </span>
      ))}
    </span>
  );
}
