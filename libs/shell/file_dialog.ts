/*
 * Offers a file chooser as a page for `showDialog`, split between the shell and the page.
 * `fileDialog` works out the starting folder and name, and `build` draws the controls in the page.
 * The page has no access to the disk, so it asks `answer` to list a folder, make one or turn names
 * into full paths. The folder on display is kept in the page and sent with each question, so the
 * shell's side remembers nothing between questions.
 */
import { mkdir, readdir, stat } from "node:fs/promises";
import os from "node:os";
import path from "node:path";
import type { DialogPage } from "./dialog_window.ts";
import type { FileFilter } from "./shell.ts";

export interface FileDialogOptions {
  kind: "open" | "folder" | "save";
  title: string;
  defaultPath?: string;
  filters: FileFilter[];
  isMultiple: boolean;
  showHidden: boolean;
}

interface Content extends FileDialogOptions {
  folder: string;
  name: string;
}

interface Listing {
  folder: string;
  entries: { name: string; isFolder: boolean }[];
}

type Question =
  /** `to` is a name in the folder, "..", or a whole path. */
  | { kind: "list"; folder: string; to: string }
  | { kind: "make"; folder: string; name: string }
  | { kind: "paths"; folder: string; names: string[] };

/** Chooses files or a folder, on desktops without a program for that. The result is a list of paths. */
export async function fileDialog(options: FileDialogOptions): Promise<DialogPage<Content>> {
  // A relative path counts from the home folder, and no path means the home folder itself. For
  // `Documents/a.txt` where only `Documents` exists, the dialog starts in that folder and proposes
  // the name `a.txt`. An existing folder gives no name.
  const wanted = path.resolve(os.homedir(), options.defaultPath ?? "");
  const folder = await nearestFolder(wanted);
  const content = { ...options, folder, name: folder === wanted ? "" : path.basename(wanted) };
  return {
    content,
    build,
    answer: (question: Question) => answer(question).catch(inPlainWords),
    size: { width: 640, height: 520 },
  };
}

/** Not every home has a folder for downloads. */
async function nearestFolder(place: string): Promise<string> {
  // A place that cannot be examined counts as missing, and the search moves up to its parent. It
  // ends at the root at the latest, which is its own parent.
  const found = await stat(place).catch(() => undefined);
  return found?.isDirectory() || place === path.dirname(place) ? place : nearestFolder(path.dirname(place));
}

const problemsByCode: Readonly<Record<string, string>> = {
  ENOENT: "There is no such folder.",
  ENOTDIR: "There is no such folder.",
  EEXIST: "That name is taken.",
  EACCES: "You are not allowed to use that folder.",
  EROFS: "Nothing can be saved there.",
  ENOSPC: "The disk is full.",
};

/**
 * Throws again rather than answering, so the page's `ask` rejects with this text. Codes without an
 * entry keep their own message.
 */
function inPlainWords(error: NodeJS.ErrnoException): never {
  throw new Error(problemsByCode[error.code ?? ""] ?? error.message);
}

async function answer(question: Question): Promise<unknown> {
  // `resolve` covers all three forms of `to`: a name goes down, ".." goes up, and a whole path
  // replaces the folder.
  if (question.kind === "list") return list(path.resolve(question.folder, question.to));
  if (question.kind === "make") {
    const made = path.resolve(question.folder, question.name);
    // Not recursive, so a name that exists already fails instead of being taken as made.
    await mkdir(made);
    // Lists the new folder, not its parent, so the page moves into it.
    return list(made);
  }
  return question.names.map((name) => path.resolve(question.folder, name));
}

async function list(folder: string): Promise<Listing> {
  const found = await readdir(folder, { withFileTypes: true });
  // A link that leads nowhere falls back to its own entry, which is no directory, and is listed as
  // a file instead of failing the whole listing.
  const entries = await Promise.all(
    found.map(async (entry) => {
      // Links count as what they lead to.
      const target = entry.isSymbolicLink() ? await stat(path.join(folder, entry.name)).catch(() => entry) : entry;
      return { name: entry.name, isFolder: target.isDirectory() };
    }),
  );
  // Numbers in names compare by value: `page2` comes before `page10`.
  const byName = new Intl.Collator(undefined, { numeric: true });
  // Folders come first: for a folder against a file the difference is 1 - 0, whatever their names.
  entries.sort((a, b) => Number(b.isFolder) - Number(a.isFolder) || byName.compare(a.name, b.name));
  return { folder, entries };
}

const build: DialogPage<Content>["build"] = (options, shell) => {
  const { kind, isMultiple, showHidden } = options;
  document.title = options.title;
  document.body.innerHTML = `
    <header style="display: flex; gap: 8px">
      <button id="up" title="Parent folder">↑</button>
      <input id="folder" style="flex: 1" aria-label="Folder" spellcheck="false">
      <button id="make">New folder</button>
    </header>
    <select id="entries" size="2" aria-label="Files" style="flex: 1; padding: 4px"></select>
    <input id="name" aria-label="Name" placeholder="Name" spellcheck="false">
    <footer>
      <span id="problem" role="alert" style="flex: 1"></span>
      <select id="filter" aria-label="Kind of file"></select>
      <button id="cancel">Cancel</button><button id="choose"></button>
    </footer>`;
  const find = <Element extends HTMLElement>(id: string) => document.getElementById(id) as Element;
  const folderField = find<HTMLInputElement>("folder");
  const entryList = find<HTMLSelectElement>("entries");
  const nameField = find<HTMLInputElement>("name");
  const filterList = find<HTMLSelectElement>("filter");
  const choose = find<HTMLButtonElement>("choose");
  // What the page shows now. Questions use its folder, not the text in the folder field, which may
  // be half typed.
  let listing: Listing = { folder: options.folder, entries: [] };

  // Clears the last problem, then shows a new one if the work fails. A failed question never
  // reaches `show`, so the old listing stays usable.
  const attempt = async (work: () => Promise<void>) => {
    find("problem").textContent = "";
    await work().catch((error) => {
      find("problem").textContent = error.message;
    });
  };

  const show = (next: Listing) => {
    listing = next;
    folderField.value = listing.folder;
    // Without filters `selectedIndex` is -1, so the lookup gives undefined and everything matches.
    const extensions = options.filters[filterList.selectedIndex]?.extensions ?? ["*"];
    const matches = (name: string) =>
      extensions.some((extension) => extension === "*" || name.toLowerCase().endsWith(`.${extension.toLowerCase()}`));
    // Filters apply to files only, since folders must stay visible to be entered. When a folder is
    // wanted, files are left out altogether.
    const shown = listing.entries.filter(
      ({ name, isFolder }) =>
        (showHidden || !name.startsWith(".")) && (isFolder || (kind !== "folder" && matches(name))),
    );
    entryList.replaceChildren(
      ...shown.map(({ name, isFolder }) => {
        // The slash is only in the label; the value stays the bare name that goes into questions.
        const option = new Option(isFolder ? `${name}/` : name, name);
        option.dataset.folder = String(isFolder);
        return option;
      }),
    );
  };
  const go = (to: string) => attempt(async () => show(await shell.ask({ kind: "list", folder: listing.folder, to })));

  const accept = () =>
    attempt(async () => {
      const selected = [...entryList.selectedOptions];
      const [first] = selected;
      if (kind === "save") {
        const name = nameField.value.trim();
        // Searches the full listing, not the visible options, so a hidden or filtered file is also
        // noticed before it is replaced.
        const existing = listing.entries.find((entry) => entry.name === name);
        if (!name) return nameField.focus();
        // The name of an existing folder opens it instead of ending the dialog.
        if (existing?.isFolder) return go(name);
        if (existing && !confirm(`"${name}" exists already. Replace it?`)) return;
        return shell.finish(await shell.ask({ kind: "paths", folder: listing.folder, names: [name] }));
      }
      // With nothing selected this does nothing. If the first selected entry is a folder it is
      // entered, even when files are selected too.
      if (kind === "open" && (!first || first.dataset.folder === "true")) return first && go(first.value);
      // With no entry selected, "." resolves to the folder on display, so that one is chosen.
      const names = kind === "folder" && !first ? ["."] : selected.map((option) => option.value);
      shell.finish(await shell.ask({ kind: "paths", folder: listing.folder, names }));
    });

  choose.textContent = { open: "Open", folder: "Choose folder", save: "Save" }[kind];
  entryList.multiple = isMultiple;
  nameField.hidden = kind !== "save";
  nameField.value = options.name;
  filterList.hidden = options.filters.length < 2;
  filterList.append(...options.filters.map((filter) => new Option(filter.name)));

  // Filters the listing already at hand, without asking the shell again.
  filterList.onchange = () => show(listing);
  const onEnter = (field: HTMLElement, act: () => void) =>
    field.addEventListener("keydown", (event) => event.key === "Enter" && act());
  onEnter(folderField, () => void go(folderField.value));
  find("up").onclick = () => void go("..");
  find("make").onclick = () => {
    const name = prompt("Name of the new folder");
    if (name) void attempt(async () => show(await shell.ask({ kind: "make", folder: listing.folder, name })));
  };
  find("cancel").onclick = () => shell.finish(undefined);
  choose.onclick = () => void accept();
  onEnter(nameField, () => void accept());
  entryList.onchange = () => {
    const [option] = entryList.selectedOptions;
    // Only files fill the name field, so a name typed for saving survives a walk through the
    // folders.
    if (option?.dataset.folder === "false") nameField.value = option.value;
  };
  // A folder is entered even when the dialog is for choosing one; only the button chooses it.
  const enter = () => {
    const [option] = entryList.selectedOptions;
    if (option?.dataset.folder === "true") void go(option.value);
    else if (option) void accept();
  };
  entryList.ondblclick = enter;
  onEnter(entryList, enter);
  // `attempt` catches a failed listing, so the focus is set in that case too.
  void go(".").then(() => (kind === "save" ? nameField : entryList).focus());
};
