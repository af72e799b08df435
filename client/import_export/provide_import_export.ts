import { addCommands } from "#client/editor/commands/feature_commands.ts";
import { fileImport } from "#client/ui/needs.ts";
import { provide } from "#libs/shared/service.ts";

/** For windows, once at start-up. */
export function provideImportExport(): void {
  addCommands({ import: { action: { run: async () => (await dialog()).openImportPopupImpl() } } });
  provide(fileImport, { uploadFiles: async (files) => (await dialog()).importFiles(files) });
}

const dialog = () => import("./dialog/import_dialog.tsx");
