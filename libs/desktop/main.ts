/*
 * Runs as one of two things: the training process that a parent has forked, or the application.
 * The application reads its settings from the environment, creates the shell and hands both to
 * startApplication. If that fails, the failure is logged, the user is asked, and the program
 * relaunches or exits with code 1.
 */
import { setMaxListeners } from "node:events";
import os from "node:os";
import path from "node:path";
import { AppVersion } from "#libs/shared/app_version.ts";
import { launchFacts } from "#libs/shared/launch_facts.ts";
import { createShell } from "#libs/shell/create_shell.ts";
import type { ShellOptions } from "#libs/shell/shell.ts";
import { isTrainingProcess, trainForParent } from "./fsrs_training.ts";
import { fileLogger } from "./logs/start_failures.ts";
import { startApplication } from "./start_application.ts";
import { tellStartFailure } from "./start_failure_dialog.ts";

if (isTrainingProcess()) trainForParent();
// Not awaited: what is loaded later uses parts of this file, and so would wait for its end.
else void openApplication();

async function openApplication(): Promise<void> {
  // Every window listens to what all share.
  setMaxListeners(1000);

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
  // An empty variable counts as unset. With none set and the home folder /home/a, this gives
  // /home/a/.config/kessaro.
  const userDataFolder = KESSARO_USER_DATA || path.join(XDG_CONFIG_HOME || path.join(os.homedir(), ".config"), name);

  const shellOptions: ShellOptions = {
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
  };
  // Created outside the try, because the catch block needs the shell to find the log folder and to
  // end the program.
  const shell = createShell(shellOptions);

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
    // Logged before the dialog, so the record exists even if no dialog can be shown.
    fileLogger(shell.app.path("userData"), error);
    // A dialog that fails counts as a no, so the process still exits.
    const shallTryAgain = await tellStartFailure(shellOptions, error).catch(() => false);
    await (shallTryAgain ? shell.app.relaunch() : shell.app.exit(1));
  }
}
