import "#client/ui/theme/theme.css";
import heavyWorkerAddress from "#workers/heavy/main.ts?sharedworker&url";
import { showLoadFailure } from "./frame/startup/loader.ts";
import { startPage } from "./frame/startup/start_page.tsx";

startPage(heavyWorkerAddress).catch(showLoadFailure);
