import { getIndexedDBKeyValue, setIndexedDBKeyValue } from "#client/storage/local_store/device_key_value_store.ts";

const KEY = "lastPagesOfPdfs";
const KEPT_PDFS = 20;
const WIDTH = 900;

/** What was seen last of a PDF, on this device. A large scan takes seconds until its first page can be drawn again. */
export interface LastPage {
  pdfZibId: string;
  pageNumber: number;
  /** In other colours it would flash. */
  background: string;
  picture: Blob;
}

export async function recallLastPage(pdfZibId: string): Promise<LastPage | undefined> {
  const pages = await getIndexedDBKeyValue<LastPage[]>(KEY);
  return pages?.find((page) => page.pdfZibId === pdfZibId);
}

/** The canvas may go right after the call. */
export async function rememberLastPage(page: Omit<LastPage, "picture">, canvas: HTMLCanvasElement): Promise<void> {
  const width = Math.min(WIDTH, canvas.width);
  const copy = new OffscreenCanvas(width, Math.max(1, Math.round((width * canvas.height) / canvas.width)));
  copy.getContext("2d", { alpha: false })!.drawImage(canvas, 0, 0, copy.width, copy.height);
  const picture = await copy.convertToBlob({ type: "image/webp", quality: 0.8 });
  const others = ((await getIndexedDBKeyValue<LastPage[]>(KEY)) ?? []).filter(
    ({ pdfZibId }) => pdfZibId !== page.pdfZibId,
  );
  await setIndexedDBKeyValue(KEY, [{ ...page, picture }, ...others].slice(0, KEPT_PDFS));
}
