import type { DrawingCanvasPDFRasterWorkerClient } from "./raster_worker_client.ts";
import {
  createInitializedDrawingCanvasPDFRasterWorkerClient,
  type RasterClientOptions,
} from "./start_raster_client.ts";

interface ThumbnailPlace {
  pageNumber: number;
  width?: number;
  height?: number;
}

/** For a PDF that is not open. */
export async function renderPageThumbnailOnce(
  options: RasterClientOptions & ThumbnailPlace,
): Promise<string | undefined> {
  const { pageNumber, width = 50, height = 62 } = options;
  const client = await createInitializedDrawingCanvasPDFRasterWorkerClient(options);
  try {
    return await client.getPageThumbnailDataUrl(pageNumber, width, height);
  } finally {
    client.destroy();
  }
}

const thumbnailsByClient = new WeakMap<object, Map<string, Promise<string | undefined>>>();

/** Each is made once, and goes with the client. An empty one is asked for again. */
export function getCachedPageThumbnailDataUrl(
  place: Required<ThumbnailPlace> & {
    rasterWorkerClient: Pick<DrawingCanvasPDFRasterWorkerClient, "getPageThumbnailDataUrl">;
  },
): Promise<string | undefined> {
  const { rasterWorkerClient: client, pageNumber, width, height } = place;
  const thumbnails = thumbnailsByClient.get(client) ?? new Map<string, Promise<string | undefined>>();
  thumbnailsByClient.set(client, thumbnails);
  const key = `${pageNumber}|${width}x${height}`;
  const known = thumbnails.get(key);
  if (known) return known;
  const thumbnail = client.getPageThumbnailDataUrl(pageNumber, width, height);
  thumbnails.set(key, thumbnail);
  const forget = () => thumbnails.delete(key);
  thumbnail.then((address) => address || forget(), forget);
  return thumbnail;
}
