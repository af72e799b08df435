/*
 * Settles the theme a PDF is shown in and pairs it with the app's dark mode. The dark check runs
 * on that same state, so both answers follow one order of precedence.
 */
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import { createSetting } from "#client/settings/setting_definition.ts";
import { SettingSyncType } from "#client/storage/documents/settings_stores.ts";
import { isDarkMode } from "#client/ui/theme/dark_mode.ts";
import { getPdfThemeName } from "../engine/pdf_theme.ts";
import type { PdfThemeState } from "../engine/pdf_types.ts";

/** The theme last chosen, for PDFs that have none of their own. */
export const lastPDFTheme = createSetting<string>({ key: "lastPDFTheme", syncType: SettingSyncType.Sync });

/** Reactive. */
export function pdfThemeStateOf(pdfZib: ZibObject): PdfThemeState {
  const { UploadedFile } = BuiltInPowerupCode;
  const own = pdfZib.getPowerupProperty(UploadedFile, PowerupSlotCodes.UploadedFile.Theme);
  // An empty theme falls through just as a missing one does, which ?? would not allow. The shared
  // setting is read only when the PDF has no theme of its own, so pdfTheme is never empty.
  return { darkMode: isDarkMode(), pdfTheme: own || lastPDFTheme.get() || "kessaro" };
}

/** Reactive. */
export const isDarkPdf = (pdfZib: ZibObject): boolean => getPdfThemeName(pdfThemeStateOf(pdfZib)) === "Kessaro dark";
