/*
 * Replaces the application after the local store has failed, and chooses a screen by the text of
 * the database error. The choice goes from the most definite cause to the least: a missing folder,
 * a missing file, a store of a newer version, damage, and then whatever else went wrong. Meanwhile
 * it tries once to keep the latest changes, and the screen for a failure of unknown cause tells
 * how that ended. The error is read from shared state that the store's own code fills, not handed
 * in as a prop.
 */
import { type ReactElement, Suspense, useEffect, useState } from "react";
import { matchesKeyCombination } from "#client/editor/keys/key_combinations.ts";
import { translate } from "#client/runtime/translate.ts";
import { ipcRestart } from "#client/runtime/window/desktop_host.ts";
import { getDatabaseName } from "#client/storage/ids/database_name.ts";
import { BROWSER_OWNER, LOCAL_USER_ID } from "#client/storage/ids/knowledge_base_forms.ts";
import { getDatabaseErrorDatabaseName, getDatabaseErrorText } from "#client/storage/jobs/database_error.ts";
import { moveDatabaseAside } from "#client/storage/sqlite/damaged_database.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { lazyComponent } from "#client/ui/controls/lazy_component.ts";
import { FullWindow } from "#client/ui/display/full_window.tsx";
import { useAsyncAction } from "#client/ui/hooks/use_async.ts";
import { RefreshIcon } from "#client/ui/icons/icons.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { webAppBaseUrl } from "#libs/shared/env.ts";
import { launchFacts } from "#libs/shared/launch_facts.ts";
import { FILE_MISSING, FOLDER_MISSING } from "#libs/shared/sqlite_wire.ts";
import { messageOf } from "../errors/error_kinds.ts";
import { CopyDetailsButton } from "../errors/error_screen.tsx";
import { keepEverything } from "../leaving/put_away.ts";
import { reloadPage, reloadTriggeredFlag } from "../leaving/reload.ts";
import { partsOfPages } from "../needs.ts";
import { DAMAGE } from "./known_errors.ts";
import { MissingFolder } from "./missing_folder.tsx";

/**
 * Loaded only when a screen renders it, which is why each use stands in a Suspense. Without a
 * fallback there, the place stays empty until the code has come.
 */
const TroubleSteps = lazyComponent<{ hasFile?: boolean }>(
  async () => (await import("./trouble_steps.tsx")).LocalDatabaseTroubleSteps,
);

/** What has become of the changes that the store has not taken. */
type LatestChanges = "keeping" | "kept" | "lost";

/** After the local store has failed: nothing is written any more until the page loads again. */
export function StorageTrouble(): ReactElement {
  // Goes from "keeping" to "kept" or "lost" and does not come back. Only `FailedStore` shows it.
  const [latest, setLatest] = useState<LatestChanges>("keeping");
  // The function itself is the effect: it adds the listener, and what it returns is the cleanup
  // that React calls when this screen goes.
  useEffect(copyReportByKey, []);
  // Runs whichever screen is chosen below, since effects have to stand before the early returns.
  // The empty list keeps later renders from starting it again.
  useEffect(() => {
    keepEverything().then(
      () => setLatest("kept"),
      (error) => {
        console.error("The latest changes could not be kept", error);
        setLatest("lost");
      },
    );
  }, []);
  const errorText = getDatabaseErrorText();
  // The path follows the marker in quotation marks. If the rest is ` "/disk/notes" is gone`,
  // splitting it at the marks gives a space, `/disk/notes` and ` is gone`, and [1] is the path.
  // Without the marker there is no second part, and the next test has its turn.
  const [, missingFolder] = errorText.split(FOLDER_MISSING);
  if (missingFolder) return <MissingFolder folder={missingFolder.split('"')[1]} />;
  const [, missingFile] = errorText.split(FILE_MISSING);
  if (missingFile) return <MissingFile file={missingFile.split('"')[1]} />;
  if (OF_NEWER_VERSION.test(errorText)) return <NewerVersionNotice />;
  // An error that no test knows lands here, where a reload is offered first and the repair steps
  // only on request.
  if (!DAMAGE.test(errorText)) return <FailedStore latest={latest} />;
  // Damage alone does not tell whose file it is, so the name of the failed database decides.
  // Settings can be put aside at once, but notes need the careful steps.
  return isOfSettings(getDatabaseErrorDatabaseName()) ? <DamagedSettings /> : <DamagedFile />;
}

/** The browser's words for a store whose form is newer than this program. */
const OF_NEWER_VERSION = /is less than the existing version/;

/** Reloading would only lead back here. */
function DamagedFile(): ReactElement {
  return (
    <FullWindow title={translate("The file of your notes is damaged")}>
      <p className="mb-6">
        {translate("Kessaro writes nothing more to it, so that everything in it can still be saved.")}
      </p>
      <Suspense>
        <TroubleSteps />
      </Suspense>
      <ErrorDetails />
    </FullWindow>
  );
}

/** Its backups are still there, or at least what belongs to it. */
function MissingFile({ file }: { file: string }): ReactElement {
  // Passes `hasFile={false}`, which leaves out the repair step, as there is no file to repair.
  return (
    <FullWindow title={translate("The file of your notes is missing or empty")}>
      <p>{translate("Put it back to this place, or take a backup:")}</p>
      <p className="mt-2 mb-6 select-text break-all font-medium">{file}</p>
      <Suspense>
        <TroubleSteps hasFile={false} />
      </Suspense>
      <ErrorDetails />
    </FullWindow>
  );
}

/** These databases hold no notes. */
function isOfSettings(databaseName: string): boolean {
  // Compares database names, not owners, because the error knows only the name of the database.
  return [BROWSER_OWNER, LOCAL_USER_ID].some((owner) => getDatabaseName(owner) === databaseName);
}

/** There is no backup of them, and none is needed. */
function DamagedSettings(): ReactElement {
  const { isLoading, run } = useAsyncAction(async () => {
    try {
      // The damaged file has to be out of the way before the restart, or the new start would open
      // it again. If it cannot be moved, there is no restart and the toast tells why.
      await moveDatabaseAside(getDatabaseErrorDatabaseName());
      await ipcRestart();
    } catch (error) {
      toast.error(messageOf(error));
    }
  });
  return (
    <FullWindow title={translate("The file of your settings is damaged")}>
      <p>{translate("Your notes are safe. Kessaro can start again with the usual settings.")}</p>
      <Button kind="primary" startEnhancer={RefreshIcon} className="mt-6" isLoading={isLoading} onClick={run}>
        {translate("Start again")}
      </Button>
      <ErrorDetails />
    </FullWindow>
  );
}

function NewerVersionNotice(): ReactElement {
  // The update check is imported at the press, so this screen can appear without that code.
  const { isLoading, run } = useAsyncAction(async () => {
    await (await import("../updates/update_check.ts")).checkForDesktopUpdateWithToasts();
  });
  return (
    <FullWindow title={translate("Please update Kessaro")}>
      <p>
        {translate("You were recently using a newer version of the app, but tried to switch back to an older version.")}
      </p>
      <p className="mt-2">{translate("Please install the latest version of the app. Your notes are safe.")}</p>
      {launchFacts.canUpdate && (
        <Button kind="primary" startEnhancer={RefreshIcon} className="mt-6" isLoading={isLoading} onClick={run}>
          {translate("Check for updates")}
        </Button>
      )}
      {webAppBaseUrl && (
        <p className="mt-4">
          <a href={`${webAppBaseUrl}/download`} target="_blank" rel="noreferrer" className="underline">
            {translate("Download page")}
          </a>
        </p>
      )}
      <ErrorDetails />
    </FullWindow>
  );
}

function FailedStore({ latest }: { latest: LatestChanges }): ReactElement {
  // Starts closed, so that a person tries the reload before the heavier steps. Once opened, the
  // steps stay.
  const [showsSteps, setShowsSteps] = useState(false);
  return (
    <FullWindow title={translate("Your notes cannot be saved right now")}>
      <p>
        {latest === "lost"
          ? translate("What was saved until now is safe, but your very latest changes could not be kept.")
          : translate("Everything that you have written is safe. Reload to go on.")}
      </p>
      <Button
        kind="primary"
        startEnhancer={RefreshIcon}
        className="mt-6"
        isLoading={latest === "keeping"}
        onClick={() => reloadPage("storageTrouble", { force: true })}
      >
        {translate("Reload")}
      </Button>
      <div className="mt-8">
        {showsSteps ? (
          <Suspense>
            <TroubleSteps />
          </Suspense>
        ) : (
          <Button kind="quiet" size="small" onClick={() => setShowsSteps(true)}>
            {translate("Reloading does not help")}
          </Button>
        )}
      </div>
      <ErrorDetails />
    </FullWindow>
  );
}

/**
 * Shows the same error text that the screen was chosen by, folded away, and offers it for copying.
 */
function ErrorDetails(): ReactElement {
  return (
    <details className="mt-4 text-start">
      <summary className="text-center zq-clr-content-tertiary">{translate("Details")}</summary>
      <pre className="mt-2 max-h-60 select-text overflow-auto whitespace-pre-wrap rounded-sm zq-clr-background-secondary p-3 text-xs">
        {getDatabaseErrorText()}
      </pre>
      <CopyDetailsButton error={getDatabaseErrorText()} />
    </details>
  );
}

const copiesReport = matchesKeyCombination("mod+shift+opt+l");

/** For whoever is helped over the telephone. Answers the way to end that. */
function copyReportByKey(): () => void {
  const copy = async (event: KeyboardEvent) => {
    // Once a reload has been triggered the page is on its way out, so the key does nothing more.
    // Other keys pass through untouched, since `preventDefault` comes after this test.
    if (reloadTriggeredFlag.triggered || !copiesReport(event)) return;
    event.preventDefault();
    await partsOfPages().copyDebugInfo();
  };
  // In the capture phase the window hears the key before the elements within it, so none of them
  // can stop it first.
  addEventListener("keydown", copy, true);
  // The last argument has to match the one above: a listener added for the capture phase is not
  // found without it and would stay.
  return () => removeEventListener("keydown", copy, true);
}
