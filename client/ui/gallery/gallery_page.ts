import type { ReactNode } from "react";

/**
 * What a file `<name>.gallery.tsx` anywhere in the page's code exports as its default: one page of the gallery, with
 * made-up data only.
 */
export interface GalleryPage {
  title: string;
  samples: readonly { name: string; show(): ReactNode }[];
}
