/*
 * Starts the client: when takeOverOldLocalStorage returns true the page is reloaded, otherwise it
 * starts and a failed start goes to showLoadFailure.
 */
import "#client/ui/theme/theme.css";
import { showLoadFailure } from "#client/start/loader.ts";
import { takeOverOldLocalStorage } from "#client/start/old_local_storage.ts";
import { startPage } from "#client/start/start_page.tsx";
import heavyWorkerAddress from "#workers/heavy/main.ts?sharedworker&url";

if (takeOverOldLocalStorage()) location.reload();
else startPage(heavyWorkerAddress).catch(showLoadFailure);
