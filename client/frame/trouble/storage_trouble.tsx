/*
 * Chooses and draws the screen that replaces the app once its local store has failed. The stored
 * error text alone decides: a missing folder comes first, then a damaged file, then the general
 * failure. Only the general screen tries to keep the unsaved changes before the user reloads. The
 * repair steps are loaded on demand, since few users get that far.
 */
import { type ReactElement, Suspense, useEffect, useState } from "react";
import { sleep } from "#client/runtime/sleep.ts";
import { translate } from "#client/runtime/translate.ts";
import { getDatabaseErrorText } from "#client/storage/jobs/database_error.ts";
import { keepUnstoredChanges } from "#client/storage/worker/window_hand_over.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { lazyComponent } from "#client/ui/controls/lazy_component.ts";
import { RefreshIcon } from "#client/ui/icons/icons.ts";
import { FOLDER_MISSING } from "#libs/shared/sqlite_wire.ts";
import { reloadPage } from "../routes/reload.ts";
import { FullWindow } from "../screen/full_window.tsx";
import { MissingFolder } from "./missing_folder.tsx";

const TroubleSteps = lazyComponent<object>(async () => (await import("./trouble_steps.tsx")).TroubleSteps);

const LONGEST_WRITE_MS = 2000;

/** The words that were being typed, too. A write that was under way when the store failed may never end. */
async function keepEverything(): Promise<void> {
  // Loaded here and not at the top, so the editor code is fetched only when there is something to
  // keep.
  const { flushAllTextCaches } = await import("#client/editor/line/zib_text_cache.ts");
  // Whichever ends first lets the work go on, so a hanging flush costs at most two seconds. A
  // flush that fails is ignored, because the changes that are already known must still be kept.
  await Promise.race([flushAllTextCaches(), sleep(LONGEST_WRITE_MS)]).catch(() => {});
  // Has to come after the flush, so that the words it wrote out are among the changes that are
  // kept.
  await keepUnstoredChanges();
}

/** After the local store has failed: nothing is written any more until the page loads again. */
export function StorageTrouble(): ReactElement {
  // Without the marker, split gives a single part and missingFolder is undefined. With it, this is
  // the text that follows the marker.
  const [, missingFolder] = getDatabaseErrorText().split(FOLDER_MISSING);
  // The path is what stands between the first two double quotes: ' "/a/b" gone' splits into ' ',
  // '/a/b' and ' gone', and index 1 is taken.
  if (missingFolder) return <MissingFolder folder={missingFolder.split('"')[1]} />;
  return DAMAGE.test(getDatabaseErrorText()) ? <DamagedFile /> : <FailedStore />;
}

/** Such an error needs no other words. */
export function hasScreenOfItsOwn(errorText: string): boolean {
  // Must match the cases that StorageTrouble tells apart above; a new screen there needs its test
  // here too.
  return errorText.includes(FOLDER_MISSING) || DAMAGE.test(errorText);
}

/** The engine's words for a file that is cut, overwritten or not one of its own. */
const DAMAGE = /disk image is malformed|file is not a database/;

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

function FailedStore(): ReactElement {
  // True from the first render, so the reload button shows that it is loading until keepEverything
  // has ended, well or not.
  const [isKeeping, setKeeping] = useState(true);
  const [isLost, setLost] = useState(false);
  const [showsSteps, setShowsSteps] = useState(false);
  useEffect(() => {
    keepEverything()
      .catch((error) => {
        // A failure changes the text on the screen, so that the user is not told that everything
        // was kept.
        console.error("The latest changes could not be kept", error);
        setLost(true);
      })
      .finally(() => setKeeping(false));
  }, []);
  return (
    <FullWindow title={translate("Your notes cannot be saved right now")}>
      <p>
        {isLost
          ? translate("What was saved until now is safe, but your very latest changes could not be kept.")
          : translate("Everything that you have written is safe. Reload to go on.")}
      </p>
      <Button
        kind="primary"
        startEnhancer={RefreshIcon}
        className="mt-6"
        isLoading={isKeeping}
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

function ErrorDetails(): ReactElement {
  return (
    <details className="mt-4 text-left">
      <summary className="text-center zq-clr-content-tertiary">{translate("Details")}</summary>
      <pre className="mt-2 max-h-60 select-text overflow-auto whitespace-pre-wrap rounded-sm zq-clr-background-secondary p-3 text-xs">
        {getDatabaseErrorText()}
      </pre>
    </details>
  );
}
