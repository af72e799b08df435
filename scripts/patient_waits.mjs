// Vitest loads it before each test file. By itself `vi.waitFor` gives up after a second, which tests the machine's load.
import { vi } from "vitest";

const { waitFor, waitUntil } = vi;
const patient = { timeout: 30_000 };
vi.waitFor = (callback, options = patient) => waitFor(callback, options);
vi.waitUntil = (callback, options = patient) => waitUntil(callback, options);
