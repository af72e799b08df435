type Library = typeof import("pdfjs-dist");
type Variant = "modern" | "legacy";
/** Told before each step, so that a start that hangs can be told from a slow one. */
type OnModuleStage = (stage: string) => void;

let loading: Promise<{ variant: Variant; library: Library }> | undefined;

/** Loads once in a page or worker. Later callers get the same library, or the same failure. */
function load(onStage?: OnModuleStage): Promise<{ variant: Variant; library: Library }> {
  loading ??= (async () => {
    try {
      onStage?.("modern-probe");
      // Written out it would keep this very file from loading.
      const flag = "v";
      new RegExp("", flag);
      // The modern build loads without it, opens the file, and fails at the first page.
      if (!("getOrInsertComputed" in Map.prototype)) throw new Error("Map.getOrInsertComputed is missing");
      onStage?.("modern-build");
      return { variant: "modern", library: await import("pdfjs-dist") };
    } catch (error) {
      console.warn("The modern build of the PDF library failed to load; the legacy one is used.", error);
      onStage?.("legacy-build");
      return { variant: "legacy", library: (await import("pdfjs-dist/legacy/build/pdf.mjs")) as unknown as Library };
    }
  })();
  return loading;
}

export async function loadPdfLibraryBuildModuleWithFallback(): Promise<Library> {
  return (await load()).library;
}

async function getPdfLibraryVariant(onStage?: OnModuleStage): Promise<Variant> {
  return (await load(onStage)).variant;
}

/** The library parses files in a worker of its own, unless it finds that part in its own thread. */
export async function bringParserIntoThisThread(onStage: OnModuleStage): Promise<void> {
  if ((globalThis as { pdfjsWorker?: { WorkerMessageHandler?: unknown } }).pdfjsWorker?.WorkerMessageHandler) return;
  const variant = await getPdfLibraryVariant(onStage);
  onStage(`${variant}-worker-entry`);
  if (variant === "modern") await import("pdfjs-dist/build/pdf.worker.mjs");
  else await import("pdfjs-dist/legacy/build/pdf.worker.mjs");
}
