import { afterEach, test } from "vitest";
import { Application } from "./application.ts";
import { press } from "./press.ts";
import { mayMount, SmallDisk } from "./small_disk.ts";

// What every window offers on its console.
declare function waitUntilChangesAreStored(reason: string): Promise<void>;

let application: Application;
let disk: SmallDisk;
afterEach(async () => {
  await application?.stop();
  disk?.remove();
});

test.skipIf(!mayMount)(
  "a disk that is full or protected is named, and takes what was written as soon as it can",
  async () => {
    disk = new SmallDisk(40);
    const env = { KESSARO_HOME: disk.folder };
    application = await Application.start({ env });
    let page = await application.window();
    await page.getByText("Write your first note").waitFor();
    await press(page, "Control+n", "full disk", "Enter", "before");
    await page.evaluate(() => waitUntilChangesAreStored("test"));

    disk.fill();
    await press(page, ...Array(8).fill(["Enter", "while it is full"]).flat());
    await page.getByText("Your disk is full").waitFor();
    disk.makeRoom();
    await page.getByText("Your disk is full").waitFor({ state: "hidden" });
    await application.kill();

    disk.protect(true);
    await application.restart({ env });
    page = await application.window();
    await page.getByText("cannot write to the folder of your notes").waitFor();
    disk.protect(false);
    await page.getByText("while it is full").nth(7).waitFor();
  },
);
