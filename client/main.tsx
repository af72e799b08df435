import "#client/ui/theme/theme.css";
import heavyWorkerAddress from "#workers/heavy/main.ts?sharedworker&url";
import { startPage } from "./frame/startup/start_page.tsx";

void startPage(heavyWorkerAddress);
