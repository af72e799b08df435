import { spawn } from "node:child_process";

/** Where there is no display: answers what ends the virtual one. */
export async function provideScreen() {
  if (process.env.DISPLAY) return () => {};
  const screen = await startVirtualScreen();
  return () => screen.kill();
}

/** For this process from now on. Xvfb picks a free display itself and tells its number on the third descriptor. */
export function startVirtualScreen() {
  return new Promise((resolve, reject) => {
    const screen = spawn("Xvfb", ["-displayfd", "3", "-screen", "0", "1280x800x24", "-nolisten", "tcp"], {
      stdio: ["ignore", "ignore", "ignore", "pipe"],
    });
    screen.on("error", reject);
    screen.on("exit", () => reject(new Error("Xvfb ended before it was ready")));
    screen.stdio[3].once("data", (number) => {
      process.env.DISPLAY = `:${String(number).trim()}`;
      resolve(screen);
    });
  });
}
