/*
 * Starts the raster worker as soon as the worker's script is evaluated.
 */
import { startRasterWorker } from "#client/reader/engine/raster_worker.ts";

startRasterWorker();
