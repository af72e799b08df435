/*
 * Makes page thumbnails in two ways: with a client started for a single picture, or with one that
 * is already running, whose thumbnails are kept in a map of its own.
 */
import { PromiseMap } from "#client/runtime/waiting/promise_map.ts";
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
  // This stands before the try because a client that fails to start has already been destroyed.
  const client = await createInitializedDrawingCanvasPDFRasterWorkerClient(options);
  try {
    // The await matters: without it, finally would destroy the client while the thumbnail is still
    // being made.
    return await client.getPageThumbnailDataUrl(pageNumber, width, height);
  } finally {
    client.destroy();
  }
}

const thumbnailsByClient = new WeakMap<object, PromiseMap<string, string | undefined>>();

/** Each is made once, and goes with the client. An empty one is asked for again. */
export function getCachedPageThumbnailDataUrl(
  place: Required<ThumbnailPlace> & {
    rasterWorkerClient: Pick<DrawingCanvasPDFRasterWorkerClient, "getPageThumbnailDataUrl">;
  },
): Promise<string | undefined> {
  const { rasterWorkerClient: client, pageNumber, width, height } = place;
  const thumbnails = thumbnailsByClient.get(client) ?? new PromiseMap<string, string | undefined>();
  thumbnailsByClient.set(client, thumbnails);
  // Page 3 at the default size gives "3|50x62". The same page at another size is a separate entry.
  const key = `${pageNumber}|${width}x${height}`;
  return thumbnails.getOrAsk(key, async () => {
    const thumbnail = await client.getPageThumbnailDataUrl(pageNumber, width, height);
    if (!thumbnail) thumbnails.delete(key);
    return thumbnail;
  });
}
