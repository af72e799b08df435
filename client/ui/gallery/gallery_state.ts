import type { GalleryPage } from "./gallery_page.ts";

export const galleryWidths = { full: undefined, tablet: 820, phone: 390 } as const;
export type GalleryWidth = keyof typeof galleryWidths;

/** What the gallery shows. It stands in the address, so that a view can be kept and sent. */
export interface GalleryState {
  /** Words of a sample's name, on all pages. */
  q: string;
  /** One sample alone, by its name. */
  only?: string;
  width: GalleryWidth;
}

export function readGalleryState(address: string): GalleryState {
  const parameters = new URLSearchParams(address);
  const width = parameters.get("width") ?? "";
  return {
    q: parameters.get("q") ?? "",
    only: parameters.get("only") || undefined,
    width: width in galleryWidths ? (width as GalleryWidth) : "full",
  };
}

export function writeGalleryState({ only, q, width }: GalleryState, address: string): string {
  const parameters = new URLSearchParams(address);
  for (const [name, value] of Object.entries({ q, only, width: width === "full" ? "" : width })) {
    if (value) parameters.set(name, value);
    else parameters.delete(name);
  }
  return `?${parameters}`;
}

/** Words that are looked for are looked for on all pages. */
export function shownPages(pages: readonly GalleryPage[], open: GalleryPage, { only, q }: GalleryState): GalleryPage[] {
  const words = q.trim().toLowerCase();
  const isShown = (name: string, title: string) =>
    only ? name === only && title === open.title : `${title} ${name}`.toLowerCase().includes(words);
  return (words && !only ? pages : [open])
    .map((page) => ({ ...page, samples: page.samples.filter(({ name }) => isShown(name, page.title)) }))
    .filter(({ samples }) => samples.length > 0);
}
