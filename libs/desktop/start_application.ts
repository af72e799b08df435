import type { ApplicationOptions } from "./application.ts";
import { findFolderTrouble } from "./folder_trouble.ts";

/** Starts the application, or hands over to the instance that runs already. */
export async function startApplication(options: ApplicationOptions): Promise<void> {
  const { app } = options.shell;
  // Without the lock nothing may be written: the files belong to the other instance.
  if (!(await app.lock())) return app.exit();
  const trouble = findFolderTrouble(app.path("userData"));
  if (trouble) throw new Error(trouble);
  // Nothing takes as long as the browser, so all the rest is loaded and starts beside it. It waits for the browser, and tells
  // when that has failed.
  app.start().catch(() => {});
  const { openApplication } = await import("./application.ts");
  await openApplication(options);
}
