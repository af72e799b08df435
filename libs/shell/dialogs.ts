/*
 * Turns the options of the open, save and confirm dialogs into a question to the user, and the
 * reply into the shape that callers expect. Open and save both go through `choose`, which tries
 * zenity, then kdialog, then a page shown by `showDialog`, and gives a list of paths in each case.
 * An empty list stands for a cancelled choice. Confirm goes straight to `showDialog`.
 */
import type { Browser } from "./browser.ts";
import { confirmDialog } from "./confirm_dialog.ts";
import { showDialog } from "./dialog_window.ts";
import { type FileDialogOptions, fileDialog } from "./file_dialog.ts";
import { runProgram } from "./programs.ts";
import type { ConfirmDialogOptions, OpenDialogOptions, SaveDialogOptions, ShellDialogs, ShellWindow } from "./shell.ts";

/** Files are chosen with the desktop's own dialog where a program offers it, else in a window of ours. */
export class Dialogs implements ShellDialogs {
  constructor(private browser: Browser) {}

  async open({ title, defaultPath, filters = [], properties = [] }: OpenDialogOptions, window?: ShellWindow) {
    const filePaths = await this.choose(
      {
        kind: properties.includes("openDirectory") ? "folder" : "open",
        title: title ?? "Open",
        defaultPath,
        filters,
        isMultiple: properties.includes("multiSelections"),
        showHidden: properties.includes("showHiddenFiles"),
      },
      window,
    );
    return { canceled: filePaths.length === 0, filePaths };
  }

  async save({ title, defaultPath, filters = [] }: SaveDialogOptions, window?: ShellWindow) {
    const options = { kind: "save", title: title ?? "Save", defaultPath, filters } as const;
    // A cancelled choice gives an empty list, so `filePath` is undefined and the next line reports
    // `canceled`.
    const [filePath] = await this.choose({ ...options, isMultiple: false, showHidden: false }, window);
    return { canceled: filePath === undefined, filePath };
  }

  async confirm(options: ConfirmDialogOptions, window?: ShellWindow) {
    // A window closed without an answer gives undefined, which the comparison turns into false.
    return (await showDialog(this.browser, confirmDialog(options), window)) === true;
  }

  private async choose(options: FileDialogOptions, window: ShellWindow | undefined): Promise<string[]> {
    for (const [program, args] of [
      ["zenity", zenityArguments(options)] as const,
      ["kdialog", kdialogArguments(options)] as const,
    ]) {
      const { code, output } = await runProgram(program, args);
      // 1 is Cancel; other codes say that the program is missing or cannot show anything here.
      if (code === 1) return [];
      // Only the last line break is dropped, so `/a\n/b\n` becomes `/a` and `/b` with no empty
      // third path.
      if (code === 0) return output.replace(/\n$/, "").split("\n");
    }
    return (await showDialog(this.browser, await fileDialog(options), window)) ?? [];
  }
}

/**
 * The newline separator has to match the split in `choose`.
 */
function zenityArguments({ kind, title, defaultPath, filters, isMultiple }: FileDialogOptions) {
  return [
    "--file-selection",
    `--title=${title}`,
    ...(defaultPath ? [`--filename=${defaultPath}`] : []),
    ...(kind === "save" ? ["--save", "--confirm-overwrite"] : []),
    ...(kind === "folder" ? ["--directory"] : []),
    ...(isMultiple ? ["--multiple", "--separator=\n"] : []),
    ...filters.map(({ name, extensions }) => `--file-filter=${name} | ${patterns(extensions)}`),
  ];
}

function kdialogArguments({ kind, title, defaultPath, filters, isMultiple }: FileDialogOptions) {
  const choice = { open: "--getopenfilename", folder: "--getexistingdirectory", save: "--getsavefilename" }[kind];
  // One filter per line: the name Images with png and jpg becomes `Images (*.png *.jpg)`. Without
  // filters this is an empty text, which is left out of the arguments below.
  const filter = filters.map(({ name, extensions }) => `${name} (${patterns(extensions)})`).join("\n");
  return [
    `--title=${title}`,
    ...(isMultiple ? ["--multiple", "--separate-output"] : []),
    choice,
    defaultPath ?? ".",
    ...(filter && kind !== "folder" ? [filter] : []),
  ];
}

/**
 * The extension `*` stays as it is, since `*.*` would miss names without a dot.
 */
function patterns(extensions: string[]) {
  return extensions.map((extension) => (extension === "*" ? "*" : `*.${extension}`)).join(" ");
}
