/*
 * Registers what the rest of the client can reach of importing and exporting: commands, a settings
 * section, two kinds of imported files, and answers that other modules get through `provide`. The
 * dialogs and writers behind these are loaded by dynamic `import()` when a handler is called, so
 * registering them loads none of them. After that it starts background uploads for a signed-in
 * account, shows an import that runs in another window, and guards one that runs here against the
 * page going away. `importRunsHere` tells this window's own import from one that
 * `TabSyncedSession.importing` reports.
 */
import { addCommands } from "#client/editor/commands/feature_commands.ts";
import { soundQuestion } from "#client/editor/tables/needs.ts";
import { filesElsewhere } from "#client/model/needs.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { translate } from "#client/runtime/translate.ts";
import { unwrittenWork } from "#client/runtime/window/unwritten_work.ts";
import { isBackendInReach } from "#client/storage/backend/backend_request.ts";
import { SignInStore } from "#client/storage/backend/sign_in.ts";
import { TabSyncedSession } from "#client/storage/worker/tab_synced_session.ts";
import { PlayFilledIcon } from "#client/ui/icons/icons.ts";
import { fileImport, type UploadPlace } from "#client/ui/needs.ts";
import { importedFileKinds } from "#client/ui/registries/imported_file_kinds.ts";
import { addSettings } from "#client/ui/registries/settings_rows.ts";
import { provide } from "#libs/shared/service.ts";
import type { OwnFileKind } from "./dialog/import_dialog.tsx";
import { endImportingState, importRunsHere } from "./writing/importing_state.ts";

/** For windows, once at start-up. */
export function provideImportExport(): void {
  addCommands({
    import: {
      action: {
        opens: true,
        async run({ document }) {
          // Only a folder becomes the place. With another document open, or none, `place` is
          // undefined and the dialog opens without a target.
          const place: UploadPlace | undefined = document?.isFolder()
            ? { context: "folder", target: document }
            : undefined;
          (await dialog()).openImportPopupImpl({ place });
        },
      },
    },
    sound: {
      row: {
        name: "Sound",
        category: "Record Audio/Video",
        quickCode: "snd",
        when: "atCaret",
        brings: "picture",
        icon: PlayFilledIcon,
        keywords: "audio file mp3 music pronunciation voice embed",
        description: "In this line",
      },
      action: {
        opens: true,
        run: async (lookup) => (await import("./uploads/sound_popup.tsx")).openSoundPopup(lookup),
      },
    },
    video: {
      action: {
        opens: true,
        run: async (lookup) => (await import("./uploads/video_popup.tsx")).openVideoPopup(lookup),
      },
    },
    importAnki: importOf("anki", "Anki package", "apkg colpkg deck", "anki"),
    importBackup: importOf("backup", "Kessaro backup", "zib restore"),
    importText: importOf("text", "Markdown or text files", "md txt"),
    importFolder: importOf("folder", "Folder of Markdown files", "md vault"),
    export: {
      action: {
        opens: true,
        run: async ({ document }) => (await import("./dialog/export_dialog.tsx")).exportFromHere(document),
      },
    },
  });
  addSettings({
    pane: "General",
    order: 10,
    load: async () => (await import("./dialog/import_export_settings.ts")).importExportSettings(),
  });
  importedFileKinds.add({
    // A function, so that the text is translated when it is asked for and not once at start-up.
    getLabel: () => translate("Pictures"),
    endings: [".png", ".jpg", ".jpeg", ".gif", ".webp", ".avif", ".bmp", ".svg"],
    makeSource: async (...file) => (await import("./uploads/picture_document.ts")).makePictureDocument(...file),
  });
  importedFileKinds.add({
    getLabel: () => translate("Word documents and slides"),
    endings: [".docx", ".doc", ".pptx", ".ppt", ".odt", ".odp", ".rtf"],
    isConverted: true,
    // The same test as `canConvertToPdf`. Calling that one here would need a static import of the
    // module that `makeSource` loads only when it is called.
    isAvailable: () => isBackendInReach() && SignInStore.get() !== undefined,
    makeSource: async (...file) => (await import("./uploads/convert_to_pdf.ts")).makeConvertedSource(...file),
  });
  // This goes to `askForSound` and not to `openSoundPopup`: the asker brings its own `onSound`, so
  // no line or caret is needed.
  provide(soundQuestion, { ask: async (sound) => (await import("./uploads/sound_popup.tsx")).askForSound(sound) });
  provide(fileImport, {
    // `whileAdding` gets the promise of the whole chain, so it spans the loading of the dialog
    // module as well as the import itself.
    uploadFiles: (files, place, entries) =>
      importedFileKinds.whileAdding(
        files,
        dialog().then(({ importFiles }) => importFiles(files, { place }, entries)),
      ),
    getDefaultFolder: async (id) => (await import("./uploads/upload_files.ts")).getDefaultUploadFolder(id),
    findDefaultFolder: async (id) => (await import("./uploads/upload_files.ts")).findDefaultUploadFolder(id),
  });
  provide(filesElsewhere, {
    // Without a sign-in the answer is false at once, and the upload module isn't even loaded.
    fetch: async (...file) => !!SignInStore.get() && (await backgroundUploads()).fetchFileOfAccount(...file),
  });
  // Whoever signs in or out loads the window anew.
  if (globalThis.document && SignInStore.get())
    void backgroundUploads().then((uploads) => uploads.startBackgroundUploads());
  showImportsOfOtherWindows();
  unwrittenWork.add({
    // A half-done import can't be written out early, so this entry takes part through `question`
    // and `giveUp` alone.
    has: () => false,
    write: async () => {},
    question: () =>
      importRunsHere.get()
        ? translate("An import is running. Do you want to end it? Nothing is added then.")
        : undefined,
    // Nothing else is stored before its end. One that still reads its file goes with the page.
    giveUp() {
      if (TabSyncedSession.importing.importing.getNonReactive())
        void import("./writing/import_documents.ts").then(({ stopImports }) => stopImports());
    },
  });
  // Else all other windows would wait for ever for one that was closed, or loads anew.
  globalThis.addEventListener?.("pagehide", () => {
    // A window that merely shows another one's import must leave the shared state alone when it
    // closes.
    if (!importRunsHere.getNonReactive()) return;
    endImportingState();
    // The next page has to wait for that, and says why.
    if (!sessionStorage.getItem("importOutcome")) sessionStorage.setItem("importTakenBack", "true");
  });
  // `sessionStorage` outlives a reload of its tab, so an outcome stored by the page before is
  // shown by this one.
  if (globalThis.sessionStorage?.getItem("importOutcome"))
    void popup().then(({ showStoredOutcome }) => showStoredOutcome());
}

/**
 * Keeps the import screen in step with two signals: it is wanted while the shared state asks for
 * it and the import isn't this window's own.
 */
function showImportsOfOtherWindows(): void {
  let isShown = false;
  Tracker.autorun(() => {
    const isWanted = TabSyncedSession.importing.showImportScreen.get() && !importRunsHere.get();
    // The first run usually compares false with false and ends here, so the screen's module is
    // loaded only once another window imports.
    if (isWanted === isShown) return;
    isShown = isWanted;
    // The callback reads `isShown` after loading, not the `isWanted` of its own run. If the screen
    // is wanted and then unwanted while the module loads, both callbacks find false and both hide
    // it, so a late one can't bring back an outdated screen.
    void import("./dialog/import_screen.tsx").then((screen) =>
      isShown ? screen.showImportScreen() : screen.hideImportScreen(),
    );
  }, "showImportsOfOtherWindows");
}

/**
 * Repeated calls give the same module instance, so state kept in these modules is shared by all
 * callers.
 */
const backgroundUploads = () => import("./uploads/background_uploads.ts");
const popup = () => import("./dialog/import_popup.tsx");
const dialog = () => import("./dialog/import_dialog.tsx");

/**
 * Builds a command that goes straight to choosing files of one kind, without the general dialog of
 * `import`. `as const` keeps `when` as the literal "always" instead of widening it to a string.
 */
function importOf(kind: OwnFileKind, name: string, keywords: string, quickCode = "") {
  return {
    row: {
      name: `Import from ${name}`,
      category: "Import / Export",
      quickCode,
      when: "always",
      keywords,
      isOmnibarOnly: true,
    },
    action: { run: async () => (await import("./dialog/import_dialog.tsx")).chooseFilesToImport(kind) },
  } as const;
}
