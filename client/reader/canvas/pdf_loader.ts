/*
 * Keeps the loading state of a PDF in reactive variables and reads or replaces the address of its
 * file on the note. The renderer drives the state: it begins, reports shares while bytes arrive,
 * and ends with or without an error. Views only read it. Replacing the address does not itself
 * load anything; whoever follows the address reactively has to start that.
 */
import { addPersistedLog } from "#client/diagnostics/persisted_logs.ts";
import { addressOfFile } from "#client/model/files/stored_files.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import { ReactiveVar } from "#client/runtime/signals/reactive_var.ts";
import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";
import type { PdfLoader } from "./opened_pdf.ts";

const { UploadedFile } = BuiltInPowerupCode;
const { URL: URL_SLOT, URLBeforeOCR, DidOCR, HasNoTextLayer, OCRRequestStatus } = PowerupSlotCodes.UploadedFile;

/** Where the file of a PDF is, and how far its loading has come. */
export class PdfLoaderSubModule implements PdfLoader {
  private readonly error = new ReactiveVar<unknown>(undefined, Object.is, "pdfLoadError");
  /**
   * True from the start, so a view drawn before the first call of begin already counts as loading.
   */
  private readonly isLoading = new ReactiveVar<boolean>(true, Object.is, "isPdfLoading");
  private readonly progress = new ReactiveVar<number | undefined>(undefined, Object.is, "pdfLoadProgress");

  constructor(private readonly pdfZib: ZibObject) {}

  /** Reactive. */
  get state() {
    // All three are read together, so a reactive caller runs again when any of them changes.
    return { error: this.error.get(), isLoading: this.isLoading.get(), progress: this.progress.get() };
  }

  /** Reactive: it changes with the note, whoever changes that. */
  getRawPDFURL(): string {
    return this.pdfZib.getPowerupProperty(UploadedFile, URL_SLOT) ?? "";
  }

  /**
   * Reads the address reactively too; a caller that must not depend on it has to wrap the call.
   */
  getURLToUse(): string {
    const rawURL = this.getRawPDFURL();
    const urlToUse = addressOfFile(rawURL, this.pdfZib.owner);
    addPersistedLog("pdf_loading", "getURLToUse.resolved", { rawURL, isOffline: !navigator.onLine, urlToUse });
    return urlToUse;
  }

  /** What was found out about the file of before is not true of the new one. */
  async replacePDFURL(url: string): Promise<void> {
    // A blank address is refused before anything is written, so the old one stays.
    if (!url.trim()) throw new Error("Missing PDF URL to replace");
    await writeGuarantee("replacePDFURL", async () => {
      await this.pdfZib.setPowerupProperty(UploadedFile, URL_SLOT, [url]);
      // Slots without a value are skipped, which spares needless writes to the note.
      for (const slot of [URLBeforeOCR, DidOCR, HasNoTextLayer, OCRRequestStatus]) {
        const isSet = this.pdfZib.getPowerupProperty(UploadedFile, slot) !== undefined;
        if (isSet) await this.pdfZib.setPowerupProperty(UploadedFile, slot, undefined);
      }
    });
    addPersistedLog("pdf_loading", "replacePDFURL.success", { url, zibId: this.pdfZib._id });
    this.error.set(undefined);
  }

  begin(): void {
    this.error.set(undefined);
    this.progress.set(undefined);
    this.isLoading.set(true);
  }

  /** From 0 to 1. */
  reportProgress(share: number): void {
    this.progress.set(share);
  }

  /**
   * The error is set before loading ends, so a failed load never reads as finished without one.
   * Without an argument an earlier error is cleared.
   */
  end(error?: unknown): void {
    this.error.set(error);
    this.isLoading.set(false);
  }
}
