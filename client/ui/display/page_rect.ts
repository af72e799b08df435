interface PageSize {
  width: number;
  height: number;
}

export interface PageRect extends PageSize {
  left: number;
  top: number;
  pageNumber: number;
}

/** `width` and `height` are those of the page: with them the corners can be found again at any zoom. */
export interface PageRectCorners extends PageSize {
  x1: number;
  y1: number;
  x2: number;
  y2: number;
  pageNumber: number;
}

export function toPageRectCorners({ left, top, width, height, pageNumber }: PageRect, page: PageSize): PageRectCorners {
  return { x1: left, y1: top, x2: left + width, y2: top + height, width: page.width, height: page.height, pageNumber };
}
