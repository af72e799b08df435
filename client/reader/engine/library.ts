import modernParser from "pdfjs-dist/build/pdf.worker.min.mjs?url";
import legacyParser from "pdfjs-dist/legacy/build/pdf.worker.min.mjs?url";

type Library = typeof import("pdfjs-dist");
/** Told before each step, so that a start that hangs can be told from a slow one. */
type OnModuleStage = (stage: string) => void;

let loading: Promise<Library> | undefined;

/** Loads once in a worker. Later callers get the same library, or the same failure. */
export function loadPdfLibraryBuildModuleWithFallback(onStage?: OnModuleStage): Promise<Library> {
  loading ??= (async () => {
    try {
      checkForModernBuild(onStage);
      onStage?.("modern-build");
      return await import("pdfjs-dist");
    } catch (error) {
      console.warn("The modern build of the PDF library failed to load; the legacy one is used.", error);
      onStage?.("legacy-build");
      return (await import("pdfjs-dist/legacy/build/pdf.mjs")) as unknown as Library;
    }
  })();
  return loading;
}

/**
 * The half of the library that takes files apart has a thread of its own: it reads on while a page is drawn, and messages come
 * through meanwhile. It ends with the thread that starts it.
 */
export function startParser(): Worker {
  let address = modernParser;
  try {
    checkForModernBuild();
  } catch {
    address = legacyParser;
  }
  return new Worker(address, { type: "module", name: "pdf parser" });
}

function checkForModernBuild(onStage?: OnModuleStage): void {
  onStage?.("modern-probe");
  // Written out it would keep this very file from loading.
  const flag = "v";
  new RegExp("", flag);
  // The modern build loads without it, opens the file, and fails at the first page.
  if (!("getOrInsertComputed" in Map.prototype)) throw new Error("Map.getOrInsertComputed is missing");
}
