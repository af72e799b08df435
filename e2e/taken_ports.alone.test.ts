/*
 * Occupies ports 9320 to 9998, 679 of the 680 in the range, so that at most 9999 is left over,
 * then checks that a written line reaches storage and is still there after a restart, without page
 * errors.
 */
import { once } from "node:events";
import { createServer } from "node:net";
import { expect, test } from "vitest";
import { Application } from "./application.ts";
import { press } from "./press.ts";
import { storedTexts } from "./stored_notes.ts";
import { clickNewDocument } from "./written_notes.ts";

const [FIRST_PORT, LAST_PORT] = [9320, 9999];

test("with all ports taken but one it starts, and keeps what is written", async () => {
  const others = Array.from({ length: LAST_PORT - FIRST_PORT }, (_, index) =>
    createServer((socket) => socket.destroy()).listen(FIRST_PORT + index),
  );
  // Some may be taken already.
  await Promise.allSettled(others.map((server) => once(server, "listening")));
  const application = await Application.start();
  try {
    const page = await application.window();
    await clickNewDocument(page);
    await press(page, "ports", "Enter", "first");
    await expect.poll(() => [...storedTexts(application.homeFolder).values()]).toContain("first");
    // The listeners close only in the finally block, so this second start meets the same shortage
    // of ports.
    await application.restart();
    await expect.poll(() => [...storedTexts(application.homeFolder).values()]).toContain("first");
    expect(application.pageErrors).toEqual([]);
  } finally {
    for (const server of others) server.close();
    await application.stop();
  }
});
