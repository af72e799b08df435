import path from "node:path";
import { afterAll } from "vitest";

/*
 * Runs before each file of window tests: a screen of its own, so that files side by side share neither the keyboard's focus
 * nor the clipboard.
 */
const { startVirtualScreen } = await import(path.join(import.meta.dirname, "..", "scripts", "virtual_screen.mjs"));
const screen = await startVirtualScreen();

afterAll(() => void screen.kill());
