/*
 * Shows one image from a list in a frame, with arrows that wrap around, a download button, a large
 * view on click and an attribution where there is one. The component stores just a position; the
 * list belongs to the parent, which is told of images that fail to load and is expected to pass a
 * shorter list afterwards.
 */
import { type ReactElement, useState } from "react";
import { hasAttribution, ImageAttribution } from "#client/editor/images/image_attribution.tsx";
import { downloadImage, showLarge } from "#client/editor/images/image_menu.tsx";
import type { ImageElement } from "#client/records/rich_text.ts";
import { translate } from "#client/runtime/translate.ts";
import { IconButton } from "#client/ui/controls/button.tsx";
import { ChevronLeftIcon, ChevronRightIcon, DownloadIcon } from "#client/ui/icons/icons.ts";

interface ImageShifterProps {
  /**
   * Must not be empty: a count of 0 makes the index NaN and the image undefined, and reading its
   * url would throw.
   */
  images: readonly ImageElement[];
  /** Whoever shows them leaves it out from then on. */
  onLoadError(image: ImageElement): void;
}

/** One picture after another in the same frame: where the first says little, the next one may say more. */
export function ImageShifter({ images, onLoadError }: ImageShifterProps): ReactElement {
  const [place, setPlace] = useState(0);
  const count = images.length;
  // The stored place can point past the end once the parent has removed an image. With place 3 and
  // a list that shrank from 4 to 3, 3 % 3 = 0 shows the first picture instead of none.
  const index = place % count;
  const image = images[index]!;
  // Steps from the wrapped index, not from the stored place. Of 3 pictures, back from 0 gives (0 -
  // 1 + 3) % 3 = 2.
  const shift = (by: number) => setPlace((index + by + count) % count);
  // The url is the key of the img, so another picture gets a fresh element and the former one
  // doesn't linger in the frame while the next loads.
  return (
    <figure className="w-fit max-w-full">
      <div className="group relative w-fit max-w-full overflow-hidden rounded-lg border">
        <button type="button" className="block cursor-zoom-in" onClick={() => showLarge(image)}>
          <img
            key={image.url}
            src={image.url}
            alt={translate("Flashcard insight image")}
            referrerPolicy="no-referrer"
            className="max-h-[240px] min-h-16 min-w-24 max-w-full object-contain"
            onError={() => onLoadError(image)}
          />
        </button>
        <IconButton
          icon={DownloadIcon}
          label={translate("Download Image")}
          className="absolute! top-1.5 right-1.5 opacity-0 zq-clr-background-elevated focus-visible:opacity-100 group-hover:opacity-100"
          onClick={() => void downloadImage(image)}
        />
      </div>
      <figcaption className="mt-1 flex items-center gap-1 text-sm zq-clr-content-tertiary">
        {count > 1 && (
          <>
            <IconButton icon={ChevronLeftIcon} label={translate("Previous picture")} onClick={() => shift(-1)} />
            <span className="tabular-nums">
              {index + 1} / {count}
            </span>
            <IconButton icon={ChevronRightIcon} label={translate("Next picture")} onClick={() => shift(1)} />
          </>
        )}
        {hasAttribution(image) && <ImageAttribution image={image} />}
      </figcaption>
    </figure>
  );
}
