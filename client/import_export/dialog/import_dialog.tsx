/*
 * Takes files from a popup, a bare file chooser or a caller, and sends each to where it belongs:
 * an import dialog for packages, backups and texts, or the upload for all else. The table of own
 * kinds drives this, giving the endings to look for and the dialog to load. Both ways of choosing
 * end in importFiles, which uploads first and then opens at most one import. The options travel
 * along, so that the popup can be opened again with the same place after a folder was chosen or an
 * import failed.
 */
import { type ReactElement, useRef } from "react";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { translate } from "#client/runtime/translate.ts";
import { TabSyncedSession } from "#client/storage/worker/tab_synced_session.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { FileDrop } from "#client/ui/controls/file_drop.tsx";
import { FolderOneIcon, UploadIcon } from "#client/ui/icons/icons.ts";
import { folderQuestions, type UploadPlace } from "#client/ui/needs.ts";
import { closePopup, setPopupContent } from "#client/ui/popups/popup_hosts.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { hasEnding, importedFileKinds } from "#client/ui/registries/imported_file_kinds.ts";
import { importRunsHere } from "../writing/importing_state.ts";
import type { ImportRun } from "./import_popup.tsx";

/**
 * Callers cannot pass chooseAgain, because importFiles makes it from these very options.
 */
export interface ImportPopupOptions extends Omit<ImportRun, "chooseAgain"> {
  /** For sources. All else has its own place. */
  place?: UploadPlace;
}

interface FileKind {
  name: string;
  /** A folder, with what lies in it. */
  isFolder?: boolean;
  /**
   * Empty for the folder kind, which is recognised by a file's relative path. It is therefore left
   * out of the list of names and of the accepted endings.
   */
  endings: readonly string[];
  /** Each file is an import of its own. */
  takesOne?: boolean;
  open(files: File[], run: ImportRun): Promise<void>;
}

/** Of two that fit a file, the first one takes it. */
const ownKinds = {
  anki: {
    name: "Anki package",
    endings: [".apkg", ".colpkg"],
    takesOne: true,
    // The dialog is loaded when it is first needed. Taking the first file without a check relies
    // on importFiles, which passes exactly one to a kind with takesOne.
    open: async ([file], run) => (await import("./anki_dialog.tsx")).importAnkiFile(file!, run),
  },
  backup: {
    name: "Kessaro backup",
    endings: [".zib", ".zip", ".db"],
    takesOne: true,
    open: async ([file], run) => (await import("./backup_dialog.tsx")).importBackupFile(file!, run),
  },
  text: {
    name: "Markdown or text files",
    endings: [".md", ".markdown", ".txt"],
    open: async (files, run) => (await import("./markdown_dialog.tsx")).importTextFiles(files, run),
  },
  folder: {
    name: "Folder of Markdown files",
    isFolder: true,
    endings: [],
    open: async (files, run) => (await import("./markdown_dialog.tsx")).importTextFiles(files, run),
  },
} satisfies Record<string, FileKind>;
export type OwnFileKind = keyof typeof ownKinds;
/**
 * The order of the entries above is kept here, and the search for a file's kind depends on it.
 */
const allOwnKinds: readonly FileKind[] = Object.values(ownKinds);

/** Also one that still asks something. Its popup has to stay. */
function isAnotherRunning(): boolean {
  // Both flags are needed: a text import, for one, sets importRunsHere before it reads its files.
  // The warning is shown from here, so callers need only return.
  const isRunning = TabSyncedSession.importing.importing.getNonReactive() || importRunsHere.getNonReactive();
  if (isRunning) toast.warning(translate("Another import is still running."));
  return isRunning;
}

/** Asks for a file, and then what of it is wanted. */
export function openImportPopupImpl(options: ImportPopupOptions = {}): void {
  if (isAnotherRunning()) return;
  // The place is copied into a variable of its own, which the folder question changes. Going back
  // opens this popup anew with the folder chosen last, while the options passed in stay as they
  // were.
  const chooseFolder = () => {
    let { place } = options;
    folderQuestions().ofFiles?.({
      initialFolder: place?.target ?? undefined,
      onSelectFolder: (target) => {
        // The top level is stored as a target of null and not left out. This keeps it apart from
        // "nothing chosen": importFiles looks for the key itself, and the button shows "Top level"
        // instead of "Uploads".
        place = target ? { context: "folder", target } : { context: "global", target: null };
      },
      // The question has taken the place of this popup.
      onBack: () => openImportPopupImpl({ ...options, place }),
    });
  };
  const content = (
    <FileChoice
      folder={options.place?.target}
      onChooseFolder={folderQuestions().ofFiles && chooseFolder}
      onChoose={(files, entries) => void importedFileKinds.whileAdding(files, importFiles(files, options, entries))}
    />
  );
  setPopupContent(content, {
    title: translate("Import"),
    size: "md",
    allowClickOutsideToCancel: true,
    allowCloseButtonToCancel: true,
    // The caller hears only of a cancel. When the popup closes because files were chosen, the
    // import that follows has the same callback in its options.
    onClose: ({ closedWithCancel }) => closedWithCancel && options.onClose?.(),
  });
}

/** The choice of files of one kind, without the dialog before it. */
export function chooseFilesToImport(kind: OwnFileKind): void {
  const { endings, isFolder = false, takesOne = false }: FileKind = ownKinds[kind];
  // For Anki packages accept becomes ".apkg,.colpkg". The folder kind has no endings, so it sets
  // no such limit and relies on webkitdirectory.
  const input = Object.assign(document.createElement("input"), {
    type: "file",
    accept: endings.join(),
    multiple: !takesOne,
    webkitdirectory: isFolder,
  });
  // A change comes only when something was chosen, so a cancelled chooser leaves all as it was.
  // The files then go in with the default place.
  input.onchange = () => void importFiles([...(input.files ?? [])]);
  input.click();
}

/** Each kind of file has its own way in. Answers the sources that were made at once. */
export async function importFiles(
  given: File[],
  options: ImportPopupOptions = {},
  entries: readonly (FileSystemEntry | null)[] = [],
): Promise<ZibObject[]> {
  // The default has no target key, which marks that nobody has chosen a folder yet.
  const { place = { context: "global" } } = options;
  // The check is repeated here because files also come without the popup, and an import may have
  // begun while it was open.
  if (isAnotherRunning()) return [];
  const { uploadFiles } = await import("../uploads/upload_files.ts");
  const { withFilesOfFolders } = await import("../uploads/dropped_folders.ts");
  const files = await withFilesOfFolders(given, entries);
  // Files meant for a document are all uploaded to it, even a text or a package that would start
  // an import elsewhere.
  if (place.context === "document") return uploadFiles(files, place);
  const found = files.flatMap((file) => ownKindOf(file) ?? []);
  // Among text files a package would be passed over without a word.
  const kind = found.find(({ takesOne }) => takesOne) ?? found[0];
  // Notes may show the pictures that come with them.
  const isOwn = (file: File) => kind && (ownKindOf(file) !== undefined || file.type.startsWith("image/"));
  // Without a kind this is falsy for each file, so pictures alone are plain uploads. Next to a
  // Markdown file the same pictures go to the import.
  const own = files.filter(isOwn);
  const others = files.filter((file) => !isOwn(file));
  // An open popup would cover what is shown then.
  if (others.length > 0) await closePopup();
  const sources = await uploadFiles(others, place);
  // The follow-up question is asked for a single upload without a chosen place. A target of null
  // is a choice already made, so it is not asked then.
  if (sources.length === 1 && !("target" in place)) folderQuestions().ofUpload?.(sources[0]!);
  if (!kind) return sources;
  const { takesOne = false } = kind;
  // From a.apkg, b.apkg and note.md the Anki kind is found, the endings leave the two packages,
  // and only a.apkg is wanted. One is fewer than the three own files, so the warning names it.
  // Text kinds take all of their own files.
  const wanted = takesOne ? own.filter((file) => hasEnding(file, kind)).slice(0, 1) : own;
  if (wanted.length < own.length) {
    const text = "Only “{{name}}” is imported now. Import the other files one after another.";
    toast.warning(translate(text, { name: wanted[0]!.name }));
  }
  await kind.open(wanted, { ...options, chooseAgain: () => openImportPopupImpl(options) });
  return sources;
}

/**
 * A relative path decides before any ending does: such a file belongs to the folder kind, be it a
 * text, a picture or a package. Without one, the first kind with a fitting ending wins.
 */
const ownKindOf = (file: File) =>
  allOwnKinds.find((kind) => (file.webkitRelativePath ? kind.isFolder : hasEnding(file, kind)));

interface FileChoiceProps {
  /** Null stands for the top level. */
  folder?: ZibObject | null;
  /**
   * Left out where no folder question is available. The button then still tells the place but is
   * disabled.
   */
  onChooseFolder?(): void;
  onChoose(files: File[], entries?: readonly (FileSystemEntry | null)[]): void;
}

function FileChoice({ folder, onChooseFolder, onChoose }: FileChoiceProps): ReactElement {
  const folderInput = useRef<HTMLInputElement>(null);
  // Registered kinds follow the built-in ones. The same list gives both the names on show and the
  // endings the file field accepts, so the two cannot differ.
  const kinds = [
    ...allOwnKinds.map(({ endings, name }) => ({ endings, name: translate(name) })),
    ...importedFileKinds.all().map(({ endings, getLabel }) => ({ endings, name: getLabel() })),
  ].filter(({ endings }) => endings.length > 0);
  const names = kinds.map(({ name }) => name).join(" · ");
  // Null and undefined differ here: null reads "Top level", undefined reads "Uploads". A folder
  // whose key is an empty string also falls back to "Uploads".
  const place = folder === null ? translate("Top level") : folder?.getKeyAsString() || translate("Uploads");
  return (
    <div className="flex flex-col text-ui">
      <FileDrop
        accept={kinds.flatMap(({ endings }) => endings).join()}
        multiple
        className="h-36"
        data-test="import-file"
        onFiles={(files, entries) => onChoose([...files], entries)}
      >
        <span className="font-medium zq-clr-content-primary">{translate("Choose files, or drop them here")}</span>
      </FileDrop>
      <p className="mt-3 mb-3 text-sm zq-clr-content-tertiary">{names}</p>
      <input
        ref={folderInput}
        type="file"
        webkitdirectory=""
        hidden
        data-test="import-folder"
        onChange={({ target }) => onChoose([...(target.files ?? [])])}
      />
      <Button
        kind="quiet"
        isInLine
        className="self-start"
        startEnhancer={FolderOneIcon}
        onClick={() => folderInput.current!.click()}
      >
        {translate("Folder of Markdown files…")}
      </Button>
      <Button
        kind="quiet"
        isInLine
        className="max-w-full self-start"
        startEnhancer={UploadIcon}
        disabled={!onChooseFolder}
        onClick={onChooseFolder}
      >
        <span className="truncate">{translate("Files will be uploaded to: {{place}}", { place })}</span>
      </Button>
    </div>
  );
}
