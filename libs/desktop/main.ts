import os from "node:os";
import path from "node:path";
import { AppVersion } from "#libs/shared/app_version.ts";
import { launchFacts } from "#libs/shared/launch_facts.ts";
import { createShell } from "#libs/shell/create_shell.ts";
import { startApplication } from "./application.ts";
import { logStartFailure } from "./logs/start_failures.ts";

const {
  KESSARO_PROGRAM_FILE,
  KESSARO_DEV_SERVER,
  KESSARO_HOME,
  KESSARO_RELEASE_FEED,
  KESSARO_USER_DATA,
  XDG_CONFIG_HOME,
} = process.env;
const programFolder = path.dirname(import.meta.dirname);
const name = launchFacts.isStaging ? "kessaro-staging" : "kessaro";
const userDataFolder = KESSARO_USER_DATA || path.join(XDG_CONFIG_HOME || path.join(os.homedir(), ".config"), name);

const shell = createShell({
  name,
  title: launchFacts.isStaging ? "KessaroStaging" : "Kessaro",
  version: AppVersion,
  packaged: KESSARO_PROGRAM_FILE !== undefined,
  // Development keeps away from the settings that somebody works with.
  userDataFolder: path.resolve(KESSARO_DEV_SERVER ? `${userDataFolder}-dev` : userDataFolder),
  resourcesFolder: programFolder,
  iconFile: path.join(programFolder, "page", "icon.svg"),
  developmentServer: KESSARO_DEV_SERVER,
  command: KESSARO_PROGRAM_FILE ? [KESSARO_PROGRAM_FILE] : undefined,
});

try {
  await startApplication({
    shell,
    programFolder,
    homeFolder: path.resolve(KESSARO_HOME || os.homedir()),
    developmentServer: KESSARO_DEV_SERVER,
    releaseFeed: KESSARO_RELEASE_FEED,
    programFile: KESSARO_PROGRAM_FILE,
  });
} catch (error) {
  logStartFailure(shell.app.path("userData"), error);
  await shell.app.exit(1);
}
