/*
 * Shows the backup files of a chosen knowledge base and offers to open their folder, to export the
 * notes or to restore a copy. The choice drives `copiesOf`, which reads the folder and lets
 * `describe` recognise and date each file by its name. Restoring works on the knowledge base that
 * is open, so for another one the buttons of the rows first switch to it and come back to this
 * pane.
 */
import { type ReactElement, useState } from "react";
import { translate } from "#client/runtime/translate.ts";
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import { ipcOpenCurrentDirectoryDailyBackupsFolder, ipcReadDir, ipcStat } from "#client/runtime/window/desktop_host.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { getDatabaseName } from "#client/storage/ids/database_name.ts";
import {
  getKnowledgeBaseFolderPath,
  getLocalKnowledgeBaseDirectory,
} from "#client/storage/ids/knowledge_base_folder.ts";
import { isLocalKnowledgeBase } from "#client/storage/ids/knowledge_base_id.ts";
import { desktopFolders } from "#client/storage/needs.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { Select } from "#client/ui/controls/select.tsx";
import { SettingRow } from "#client/ui/controls/setting_row.tsx";
import { dateAndTime, dayNear, timeOfDay } from "#client/ui/display/time_words.ts";
import { useAsync, useAsyncAction } from "#client/ui/hooks/use_async.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { knownKnowledgeBases, switchKnowledgeBase } from "#client/window/open_knowledge_base.ts";
import { router } from "#client/window/routes/page_router.ts";
import { showFailure } from "#client/window/trouble/repair.ts";
import { toServedAddress } from "#libs/shared/page_bridge.ts";

/**
 * `path` is both the React key and what `restore` reads, while `name` goes along to the importer.
 */
interface Copy {
  path: string;
  name: string;
  /** What it is, and of when. */
  label: string;
  /**
   * Milliseconds since 1970, used to sort the list.
   */
  time: number;
}

/** The copies of a knowledge base, the newest first, and the ways to get one back or to take all along. */
export function BackupCopies(): ReactElement {
  const known = useReactive(knownKnowledgeBases, [], "knownKnowledgeBases");
  // The function is passed without being called, so React runs it once, for the first render.
  const [chosen, setChosen] = useState(currentKnowledgeBaseId);
  // The folder is read again when another knowledge base is chosen. Until there is a result,
  // `copies` is empty-handed, which is why the list below checks for it first.
  const copies = useAsync(() => copiesOf(chosen), [chosen]);
  const isOther = chosen !== currentKnowledgeBaseId();
  return (
    <>
      <SettingRow
        title={translate("Your copies")}
        hint={translate("They lie in the folder “backups” beside the notes of each knowledge base.")}
        control={() => (
          <span className="flex shrink-0 gap-2">
            {known.length > 1 && (
              <Select
                aria-label={translate("Choose Knowledge Base")}
                className="max-w-48"
                options={known.map(({ _id, name }) => ({ value: _id, label: name || translate("My notes") }))}
                value={chosen}
                onChange={setChosen}
              />
            )}
            <Button onClick={() => void ipcOpenCurrentDirectoryDailyBackupsFolder(getDatabaseName(chosen))}>
              {translate("Open folder")}
            </Button>
            {isOther && !isLocalKnowledgeBase(chosen) ? (
              // This computer may have none of them, or those of long ago.
              <Button onClick={() => void openSettingsOf(chosen).catch(showFailure)}>
                {translate("Open its notes to export")}
              </Button>
            ) : (
              <Button onClick={() => void exportAll(chosen)}>{translate("Export…")}</Button>
            )}
          </span>
        )}
      />
      {copies && copies.length > 0 && (
        <ul className="max-h-60 overflow-y-auto border-t py-1 text-ui" aria-label={translate("Your copies")}>
          {copies.map((copy) => (
            <CopyRow key={copy.path} copy={copy} isOther={isOther} onOpenOther={() => openSettingsOf(chosen)} />
          ))}
        </ul>
      )}
    </>
  );
}

interface CopyRowProps {
  copy: Copy;
  /** Of a knowledge base that this window doesn't show: a copy always comes into the one that it shows. */
  isOther: boolean;
  onOpenOther(): Promise<void>;
}

function CopyRow({ copy, isOther, onOpenOther }: CopyRowProps): ReactElement {
  const { isLoading, run } = useAsyncAction(async () => {
    // Catching here shows the failure to the user and lets the action end normally. The button
    // stays busy until the restore or the switch has settled.
    await (isOther ? onOpenOther() : restore(copy)).catch(showFailure);
  });
  return (
    <li className="flex items-center justify-between gap-4 py-1 pr-2 pl-4">
      <span className="min-w-0 truncate">{copy.label}</span>
      <Button kind="quiet" size="small" isLoading={isLoading} onClick={run}>
        {isOther ? translate("Open its notes to restore") : translate("Restore…")}
      </Button>
    </li>
  );
}

/** None where the page may not look into the folder. */
async function copiesOf(knowledgeBaseId: string): Promise<Copy[]> {
  const { separator } = desktopFolders();
  // A directory known for a local knowledge base comes first; the folder derived from the database
  // name is used only when there is none.
  const folder =
    getLocalKnowledgeBaseDirectory(knowledgeBaseId) ?? getKnowledgeBaseFolderPath(getDatabaseName(knowledgeBaseId));
  const backups = [folder, "backups"].join(separator);
  // A folder that is missing or can't be read counts as one without copies, so no list appears and
  // no error is shown.
  const names = await ipcReadDir(backups).catch(() => []);
  const copies = names.map(async (name) => {
    const path = backups + separator + name;
    // A file that `describe` doesn't know becomes an empty array, which `flat` drops below. The
    // files are looked at side by side, and the order is made by the sort afterwards.
    const found = await describe(name, path);
    return found ? [{ ...found, name, path }] : [];
  });
  return (await Promise.all(copies)).flat().sort((a, b) => b.time - a.time);
}

/** By the names that the application gives them. */
async function describe(name: string, path: string): Promise<Pick<Copy, "label" | "time"> | undefined> {
  // Without a match the empty array leaves `day` undefined. The pattern covers the whole name, so
  // a file with anything between the day and `.db` is left out.
  const [, day] = /^Kessaro_Backup_(\d{4}-\d\d-\d\d)\.db(\.zip)?$/.exec(name) ?? [];
  if (day) {
    const status = await ipcStat(path);
    // Without a time of change, 0 stands for 1 January 1970. That doesn't fit the day in the name,
    // so the noon of that day is used below.
    const changedAt = "changedAt" in status ? status.changedAt : 0;
    // It is named by the day in Greenwich, where that of the evening may be tomorrow's. One that was copied may only tell when.
    const isOfThatDay = new Date(changedAt).toISOString().startsWith(day);
    // For a name with 2024-03-05 and a change at 23:30 UTC that day, the days agree and the exact
    // time counts; two hours east of Greenwich the label then tells 01:30 on 6 March. Otherwise
    // the day is taken at noon. A date with a time but no zone is parsed as local, so the label
    // keeps the day of the name, where a bare date would mean midnight UTC and could slip to the
    // day before.
    const time = isOfThatDay ? changedAt : Date.parse(`${day}T12:00`);
    const label = dayNear(new Date(time), new Date(currentTimeMs()));
    return { time, label: isOfThatDay ? `${label}, ${timeOfDay(time)}` : label };
  }
  const [, date, hours] = /^Before_Replacement_(\d{4}-\d\d-\d\d)T(\d\d-\d\d-\d\d)\.db(\.zip)?$/.exec(name) ?? [];
  if (!date || !hours) return undefined;
  // The time in the name has hyphens for colons: 14-30-05 becomes 14:30:05, and the Z reads it as
  // UTC.
  const time = Date.parse(`${date}T${hours.replaceAll("-", ":")}Z`);
  return { time, label: translate("Before a backup took their place, {{time}}", { time: dateAndTime(time) }) };
}

/** It asks whether the notes come beside those that are here, or in their place. The browser keeps a large file on its disk. */
async function restore({ path, name }: Copy): Promise<void> {
  // Encoding turns the separators and any special characters of the path into one part of the
  // address, so that a `#` or `?` in a folder name doesn't cut it short.
  const response = await fetch(toServedAddress(`local://${encodeURIComponent(path)}`), { credentials: "include" });
  // `fetch` rejects only when no answer comes at all, so an answer with an error status has to be
  // turned into a failure here.
  if (!response.ok) throw new Error(translate("The copy could not be read."));
  const { importFiles } = await import("#client/import_export/dialog/import_dialog.tsx");
  // A blob has no name, so the `File` carries the copy's own name, with its ending, to the
  // importer.
  await importFiles([new File([await response.blob()], name)]);
}

async function exportAll(knowledgeBaseId: string): Promise<void> {
  (await import("#client/import_export/dialog/export_dialog.tsx")).openExportPopup(undefined, knowledgeBaseId);
}

async function openSettingsOf(knowledgeBaseId: string): Promise<void> {
  // The path leads back to this pane. There the chosen knowledge base is the open one, so its
  // copies can be restored directly.
  await switchKnowledgeBase(knowledgeBaseId, router.pathFor("Settings", { pane: "Computer" }));
}
