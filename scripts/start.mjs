// `npm start` and, with --dev, `npm run dev`.
import { spawn } from "node:child_process";
import path from "node:path";
import { prepare, root, runScript, SetupProblem } from "./prepare.mjs";

await runScript(async () => {
  const words = process.argv.slice(2);
  const development = words.includes("--dev");
  const { DISPLAY, WAYLAND_DISPLAY } = process.env;
  // Comes before prepare(), so a start without a display installs and builds nothing.
  if (!DISPLAY && !WAYLAND_DISPLAY) {
    throw new SetupProblem("There is no display here. Please start Kessaro from a desktop session.");
  }
  prepare();
  // Copied after prepare(), which puts the browser it found into KESSARO_BROWSER.
  const environment = { ...process.env };
  if (development) environment.KESSARO_DEV_SERVER = await startPageServer();

  const application = spawn(
    process.execPath,
    [path.join(root, "dist", "desktop", "main.js"), ...words.filter((word) => word !== "--dev")],
    { stdio: "inherit", env: environment },
  );
  // A listener replaces Node's default end on these signals, so this process outlives the
  // application and answers its exit code.
  for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"]) process.on(signal, () => application.kill(signal));
  application.on("exit", (code, signal) => process.exit(signal ? 1 : (code ?? 1)));
});

/**
 * Vite is imported here because a static import would fail before prepare() has installed the
 * packages. The server ends with this process.
 */
async function startPageServer() {
  const { createServer } = await import("vite");
  const server = await createServer({ configFile: path.join(root, "vite.config.ts"), server: { host: "127.0.0.1" } });
  await server.listen();
  return server.resolvedUrls.local[0];
}
