import { type ComponentProps, type ReactElement, useState } from "react";
import { toServedAddress } from "#libs/shared/page_bridge.ts";
import { Spinner } from "../controls/spinner.tsx";

/** A spinner until the picture has come. One that cannot be loaded shows its `alt`. */
export function ImageWithLoader({ src, alt, className = "", ...rest }: ComponentProps<"img">): ReactElement {
  const [settledSrc, setSettledSrc] = useState<string>();
  const isLoading = Boolean(src) && settledSrc !== src;
  const settle = () => setSettledSrc(src);
  return (
    <>
      {isLoading && <Spinner className="zq-clr-content-tertiary" />}
      <img
        {...rest}
        src={src || undefined}
        alt={alt}
        onLoad={settle}
        onError={settle}
        // Not hidden: a picture without a box would never be loaded lazily.
        className={isLoading ? "absolute size-px opacity-0" : className}
      />
    </>
  );
}

/** A picture by its stored address, loaded so that a canvas may read it. */
export function CorsImage({ src = "", ...rest }: ComponentProps<"img">): ReactElement {
  return <ImageWithLoader {...rest} src={toServedAddress(src)} crossOrigin="anonymous" />;
}

/** The stroke through a swatch that stands for "no colour", to follow "data:image/svg+xml," in a style. */
export function diagonalStrokeSvg(color: string): string {
  return encodeURIComponent(
    `<svg xmlns="http://www.w3.org/2000/svg" width="16" height="16" viewBox="0 0 16 16" fill="none"><path d="M11.75 2.00001L4.25012 14" stroke="${color}" stroke-linecap="round" stroke-linejoin="round"/></svg>`,
  );
}
