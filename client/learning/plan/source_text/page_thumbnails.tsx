/*
 * Shows chosen pages of a source as buttons that hand their page number to `onOpen`. Pictures are
 * loaded asynchronously through `pagePictures`, while names of places come at once from
 * `nameOfPlace`, so either can be there without the other. With neither, the component renders
 * nothing, title included.
 */
import type { ReactElement } from "react";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { translate } from "#client/runtime/translate.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { useAsync } from "#client/ui/hooks/use_async.ts";
import { pagePictures } from "../../needs.ts";
import { nameOfPlace } from "./source_places.ts";

interface PageThumbnailsProps {
  source: ZibObject | undefined;
  pages: readonly number[];
  /** What stands above them. Nothing of it shows when there are no pictures. */
  title?: string;
  isCurrent?(page: number): boolean;
  onOpen(page: number): void;
}

/** Some pages of a PDF side by side. One without a picture is left out. A source without pages has its places by name. */
export function PageThumbnails({ isCurrent, onOpen, pages, source, title }: PageThumbnailsProps): ReactElement | null {
  const pictures = useAsync(async () => {
    const opened =
      source &&
      (await pagePictures()
        .open(source)
        .catch(() => undefined));
    // A missing source and one that can't be opened both end here, as an empty list.
    if (!opened) return [];
    try {
      const all = await Promise.all(
        pages.map(async (page) => ({ page, url: await opened.pictureOf(page, 480, 600).catch(() => undefined) })),
      );
      return all.filter(({ url }) => url);
    } finally {
      // Runs after every picture has come or failed, since each failure is caught by itself.
      // Closing earlier would cut off pages still being drawn.
      opened.close();
    }
  }, [source, pages.join()]);
  // Whether there is a name depends on the source and not on the page, so names are there for all
  // pages or for none. That is why `pages[index]` below fits its name.
  const places = source ? pages.flatMap((page) => nameOfPlace(source, page) ?? []) : [];
  if (!pictures?.length && places.length === 0) return null;
  return (
    <section>
      {title && <h2 className="mb-2 font-semibold text-ui">{title}</h2>}
      <div className="flex flex-wrap gap-3">
        {places.map((name, index) => (
          <Button key={name} size="small" onClick={() => onOpen(pages[index]!)}>
            {name}
          </Button>
        ))}
        {pictures?.map(({ page, url }) => (
          <button key={page} type="button" aria-current={isCurrent?.(page) || undefined} onClick={() => onOpen(page)}>
            <img
              src={url}
              alt=""
              className={`h-36 rounded-sm border ${isCurrent?.(page) ? "outline-2 outline-(--content-accent)" : ""}`}
            />
            <span className="text-sm zq-clr-content-secondary">{translate("Page {{page, number}}", { page })}</span>
          </button>
        ))}
      </div>
    </section>
  );
}
