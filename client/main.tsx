import "#client/ui/theme/theme.css";
import heavyWorkerAddress from "#workers/heavy/main.ts?sharedworker&url";
import { showLoadFailure } from "./frame/startup/loader.ts";
import { takeOverOldLocalStorage } from "./frame/startup/old_local_storage.ts";
import { startPage } from "./frame/startup/start_page.tsx";

if (takeOverOldLocalStorage()) location.reload();
else startPage(heavyWorkerAddress).catch(showLoadFailure);
