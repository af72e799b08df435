/*
 * Describes the settings group from which the import and export popups are opened, one button for
 * each. Both open without arguments, so an export begins with all notes and an import without a
 * chosen folder.
 */
import { translate } from "#client/runtime/translate.ts";
import type { SettingsGroup } from "#client/ui/registries/settings_rows.ts";
import { openExportPopup } from "./export_dialog.tsx";
import { openImportPopupImpl } from "./import_dialog.tsx";

/**
 * A function and not a constant, so the texts are translated when the settings are asked for, not
 * when the module loads.
 */
export const importExportSettings = (): SettingsGroup[] => [
  {
    key: "files",
    title: translate("Import and export"),
    options: [
      {
        kind: "buttons",
        title: translate("Bring notes in"),
        description: translate("From Anki, a backup, a folder of Markdown files, PDFs, sounds and pictures."),
        keywords: translate("import Anki Markdown vault folder restore backup"),
        buttons: [{ settingButtonName: translate("Import…"), action: () => openImportPopupImpl() }],
      },
      {
        kind: "buttons",
        title: translate("Take notes out"),
        description: translate("As a backup, or as files that other programs read."),
        keywords: translate("export Anki Markdown Word docx HTML OPML text backup"),
        buttons: [{ settingButtonName: translate("Export…"), action: () => openExportPopup() }],
      },
    ],
  },
];
