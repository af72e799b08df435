/*
 * Shows at most one banner about changes that are not saved yet, the most pressing first. A
 * database that refuses writes comes before lines that only this window holds, and these come
 * before a mere long wait. Each notice renders the next one when it has nothing to tell, and the
 * last one then renders nothing. What they show follows reactive state, so a banner changes or
 * goes without a reload.
 */
import type { ReactElement } from "react";
import { unsavedTexts } from "#client/editor/line/unsaved_texts.ts";
import { StopImportButton } from "#client/import_export/dialog/stop_import_button.tsx";
import { richTextToString } from "#client/model/rich_text/plain_text.ts";
import { translate } from "#client/runtime/translate.ts";
import { getDatabaseName } from "#client/storage/ids/database_name.ts";
import { knowledgeBaseLists } from "#client/storage/needs.ts";
import { refusedDatabases, type WriteRefusal } from "#client/storage/sqlite/refused_writes.ts";
import { TabSyncedSession } from "#client/storage/worker/tab_synced_session.ts";
import { Banner } from "#client/ui/controls/banner.tsx";
import { Button } from "#client/ui/controls/button.tsx";
import { useLongWait } from "#client/ui/hooks/use_long_wait.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { AlertTriangleIcon } from "#client/ui/icons/icons.ts";

/** While the disk takes nothing, only open windows hold what was written since. */
export function RefusedWritesNotice(): ReactElement | null {
  // Only the first refused database is told of; another one gets its turn when that one is no
  // longer in the list.
  const [refused] = useReactive(() => refusedDatabases(), [], "refusedDatabases");
  // Read before the return below, because React needs the same hooks in the same order at each
  // render.
  const names = useReactive(() => namesByDatabase(), [], "namesByDatabase");
  if (!refused) return <UnsavedTextsNotice />;
  const [databaseName, refusal] = refused;
  // Several may lie on several disks.
  const name = names.size > 1 ? names.get(databaseName) : undefined;
  // With a single knowledge base, or one without a name, the words speak of "your notes" instead.
  const text = name ? wordsForOneOfSeveral(refusal, name) : wordsFor(refusal);
  return <Banner theme="error" icon={AlertTriangleIcon} text={text} dataTest="refused-writes-banner" />;
}

/**
 * Refusals are known by database name, but people know their knowledge bases by title, so this
 * leads from one to the other. An id in both lists counts once, with the name from the local list,
 * as later entries of a Map replace earlier ones.
 */
function namesByDatabase(): ReadonlyMap<string, string | undefined> {
  const { synced, local } = knowledgeBaseLists();
  return new Map([...synced(), ...local()].map(({ _id, name }) => [getDatabaseName(_id), name]));
}

function wordsForOneOfSeveral(refusal: WriteRefusal, name: string): string {
  if (refusal === "full") {
    return translate(
      "The disk of “{{name}}” is full, so its latest changes are not saved yet. Make some room and keep its window open.",
      { name },
    );
  }
  if (refusal === "inUse") {
    return translate(
      "Another copy of Kessaro has “{{name}}” open, so its latest changes are not saved yet. Close the other one and keep this window open.",
      { name },
    );
  }
  // What is left after "full" and "inUse" is told as a folder that cannot be written to, so a new
  // kind of refusal would get these words too until it has its own branch.
  return translate(
    "Kessaro cannot write to the folder of “{{name}}”, so its latest changes are not saved yet. Check that its disk is connected and not write-protected, and keep its window open.",
    { name },
  );
}

/**
 * The same three cases as in `wordsForOneOfSeveral`, without a name. A new kind has to be added to
 * both.
 */
function wordsFor(refusal: WriteRefusal): string {
  if (refusal === "full") {
    return translate(
      "Your disk is full, so your latest changes are not saved yet. Make some room and keep this window open.",
    );
  }
  if (refusal === "inUse") {
    return translate(
      "Another copy of Kessaro has your notes open, so your latest changes are not saved yet. Close the other one and keep this window open.",
    );
  }
  return translate(
    "Kessaro cannot write to the folder of your notes, so your latest changes are not saved yet. Check that its disk is connected and not write-protected, and keep this window open.",
  );
}

/** Through a fault of ours they exist in this window only. */
function UnsavedTextsNotice(): ReactElement | null {
  // Asked for only while no database refuses writes, since the notice above has precedence.
  const texts = useReactive(() => unsavedTexts(), [], "unsavedTexts");
  if (texts.length === 0) return <LongWaitNotice />;
  // Runs at the press, with the texts of the latest render, one text to a line.
  const copy = () => navigator.clipboard.writeText(texts.map((text) => richTextToString(text)).join("\n"));
  return (
    <Banner
      theme="error"
      icon={AlertTriangleIcon}
      text={translate("Some of your lines could not be saved. Keep this window open: Kessaro goes on trying.")}
      action={
        <Button size="small" onClick={copy}>
          {translate("Copy them")}
        </Button>
      }
      dataTest="unsaved-texts-banner"
    />
  );
}

/** Whatever the reason is: who closes the window now loses what only memory holds. */
function LongWaitNotice(): ReactElement | null {
  // Stands before the early return so that both hooks run at each render. An import explains the
  // wait, and then the banner also offers to stop it.
  const isImporting = TabSyncedSession.importing.importing.useHook();
  if (!useLongWait()) return null;
  return (
    <Banner
      theme="warning"
      icon={AlertTriangleIcon}
      text={
        isImporting
          ? translate("Your latest changes are saved when the import ends. Please keep this window open.")
          : translate("Saving your latest changes takes long. Please keep this window open.")
      }
      action={isImporting && <StopImportButton />}
      dataTest="long-wait-banner"
    />
  );
}
