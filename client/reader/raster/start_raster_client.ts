/*
 * Starts a PDF raster worker client and hands it out only once it is initialized. A single promise
 * lets the start compete with a timer, and whichever settles it first decides. On failure the
 * client is destroyed and the error thrown on, with the client's state kept under the error object
 * for whoever catches it. On success the client belongs to the caller, who has to destroy it.
 */
import { addInMemoryLog } from "#client/diagnostics/in_memory_log.ts";
import { addressOfFile, isFileWithinReach, nameOfStoredFile } from "#client/model/files/stored_files.ts";
import type { InitializationArguments, PageViewport, PdfThemeState } from "../engine/pdf_types.ts";
import { DrawingCanvasPDFRasterWorkerClient } from "./raster_worker_client.ts";

export interface RasterClientOptions {
  knowledgeBaseId: string;
  /** As it stands in the note. */
  rawPDFURL: string;
  /** Another place of the same file. */
  urlToUse?: string;
  knownPageViewports?: readonly PageViewport[];
  pdfThemeState?: PdfThemeState;
  /** For the whole start. */
  timeoutMs?: number;
  /** For a start that does not get on: neither more of the file nor more pages. */
  stallTimeoutMs?: number;
  timeoutError?(): Error;
  /** The note of the PDF, for the log. */
  diagnosticSourceId?: string;
  onProgress?(client: DrawingCanvasPDFRasterWorkerClient): void;
  /** It can be destroyed while it starts. */
  onCreated?(client: DrawingCanvasPDFRasterWorkerClient): void;
}

type Diagnostics = Pick<
  ReturnType<DrawingCanvasPDFRasterWorkerClient["getInitializationDiagnostics"]>,
  "initializationId" | "workerState"
>;
/**
 * The keys are held weakly, so an entry goes when its error does.
 */
const diagnosticsOfFailures = new WeakMap<object, Diagnostics>();

/**
 * Only these names are written to the log as they are; a RangeError, for example, is logged as
 * "other".
 */
const failureNames = new Set([
  "Error",
  "TypeError",
  "AbortError",
  "InvalidPDFException",
  "MissingPDFException",
  "UnexpectedResponseException",
  "PasswordException",
  "UnknownErrorException",
]);

/** A client that is ready. One that fails to start ends with it. */
export async function createInitializedDrawingCanvasPDFRasterWorkerClient(
  options: RasterClientOptions,
): Promise<DrawingCanvasPDFRasterWorkerClient> {
  const { diagnosticSourceId: sourceId, stallTimeoutMs, timeoutMs } = options;
  // The stall limit wins: with a stallTimeoutMs of 5000 and a timeoutMs of 60000, the timer runs
  // for 5000 and the 60000 is not used. With neither there is no timer.
  const timeout = stallTimeoutMs ?? timeoutMs;
  let timer: ReturnType<typeof setTimeout> | undefined;
  let onTimeout = () => {};
  const startTimer = () => {
    clearTimeout(timer);
    if (timeout !== undefined) timer = setTimeout(() => onTimeout(), timeout);
  };
  const log = (message: string, facts?: object) =>
    sourceId && addInMemoryLog("pdf_raster", message, { ...client.getInitializationDiagnostics(), sourceId, ...facts });
  const client = new DrawingCanvasPDFRasterWorkerClient(
    () => log("PDF initialization stage"),
    () => {
      options.onProgress?.(client);
      // Progress renews only a stall limit; a plain timeoutMs runs on from the start. Once the
      // start has ended, `timer` is undefined, so late progress cannot set it going again.
      if (stallTimeoutMs !== undefined && timer !== undefined) startTimer();
    },
  );
  options.onCreated?.(client);
  try {
    await new Promise<unknown>((resolve, reject) => {
      onTimeout = () => reject(options.timeoutError?.() ?? new Error("The PDF worker did not start in time."));
      startTimer();
      // A timeout does not cancel this call. Its later result is ignored because the promise is
      // already settled, and the catch block ends the client.
      start(client, options).then(resolve, reject);
    });
    return client;
  } catch (error) {
    const { name } = error instanceof Error ? error : { name: "other" };
    // A WeakMap takes no primitives as keys, so a thrown string is logged but has no diagnostics
    // to look up.
    if (error instanceof Object) diagnosticsOfFailures.set(error, client.getInitializationDiagnostics());
    log("PDF initialization failed", { failureName: failureNames.has(name) ? name : "other" });
    client.destroy();
    throw error;
  } finally {
    clearTimeout(timer);
    timer = undefined;
  }
}

export function getRasterWorkerInitializationFailureDiagnostics(error: object): Diagnostics | undefined {
  return diagnosticsOfFailures.get(error);
}

async function start(client: DrawingCanvasPDFRasterWorkerClient, options: RasterClientOptions): Promise<void> {
  const { knowledgeBaseId, rawPDFURL, urlToUse = addressOfFile(rawPDFURL, knowledgeBaseId) } = options;
  // Only a stored file is looked for beforehand. When the look itself fails, the file counts as
  // present and the worker gets to try it.
  const isStored = nameOfStoredFile(rawPDFURL) !== undefined;
  // A page in a browser cannot look.
  if (isStored && !(await isFileWithinReach(rawPDFURL, knowledgeBaseId).catch(() => true))) {
    throw Object.assign(new Error(`Missing PDF "${rawPDFURL}".`), { name: "MissingPDFException" });
  }
  const config: InitializationArguments = {
    ...engineFiles(),
    urlToUse,
    pdfThemeState: options.pdfThemeState ?? { darkMode: false, pdfTheme: "light" },
  };
  await client.initialize(config, options.knownPageViewports);
}

/** A worker of another address could not find them. */
function engineFiles() {
  const addressOf = (folder: string) => new URL(`/offline_assets/pdf_engine/${folder}/`, location.href).href;
  return {
    cMapUrl: addressOf("cmaps"),
    cMapPacked: true,
    standardFontDataUrl: addressOf("standard_fonts"),
    wasmUrl: addressOf("wasm"),
    iccUrl: addressOf("iccs"),
  };
}
