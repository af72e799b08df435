/*
 * Records sound in the running application, with a microphone for the tests where a test asks for
 * one, and checks both what the window shows and what lies on the disk. Each test starts an
 * application of its own, and the shared variables let the hook after it clean up even when the
 * test has failed. The notes are written by keys, so the text of the lines also tells where the
 * caret was. For the sound itself, the recorded files are read from the folder of the notes and
 * decoded within the page.
 */
import { readdirSync, readFileSync } from "node:fs";
import path from "node:path";
import type { Page } from "playwright-core";
import { afterEach, expect, test } from "vitest";
import { Application } from "./application.ts";
import { recorderOf, someSound, soundFile, startRecording, withMicrophone } from "./microphone.ts";
import { press } from "./press.ts";
import { mayMount, SmallDisk } from "./small_disk.ts";
import { notesFolderIn } from "./stored_notes.ts";
import { indentedLines, writeDocument } from "./written_notes.ts";

let application: Application;
let disk: SmallDisk | undefined;
// The application stops before its disk is removed, because its data folder may lie on it.
// Forgetting the disk keeps the hook of the next test from removing it a second time.
afterEach(async () => {
  await application?.stop();
  disk?.remove();
  disk = undefined;
});

/** Two seconds of a square that changes its colour. */
async function makeFilm(page: Page): Promise<Buffer> {
  const bytes = await page.evaluate(async () => {
    const canvas = Object.assign(document.createElement("canvas"), { width: 320, height: 180 });
    const context = canvas.getContext("2d")!;
    const recorder = new MediaRecorder(canvas.captureStream(), { mimeType: "video/webm" });
    // A recorder that is started without an interval hands over its data once it is stopped, so
    // this promise gets the whole film in one piece. The handler has to be there before the stop.
    const content = new Promise<Blob>((resolve) => {
      recorder.ondataavailable = ({ data }) => resolve(data);
    });
    recorder.start();
    // Twenty steps of 100 ms make the two seconds, and the hue goes from 0 to 342 degrees. The
    // canvas gives its stream a new picture only when something is painted on it.
    for (let i = 0; i < 20; i++) {
      context.fillStyle = `hsl(${18 * i} 50% 50%)`;
      context.fillRect(0, 0, 320, 180);
      await new Promise((resolve) => setTimeout(resolve, 100));
    }
    recorder.stop();
    // What a page returns is serialized on its way to the test, so the bytes travel as a plain
    // list of numbers and become a Buffer again outside.
    return [...new Uint8Array(await (await content).arrayBuffer())];
  });
  return Buffer.from(bytes);
}

/** The recorded files, decoded: how long they are, and how many seconds of them are loud. */
async function recordedSound(
  page: Page,
  notesFolder = notesFolderIn(application.homeFolder),
): Promise<{ seconds: number; loudSeconds: number }[]> {
  const folder = path.join(notesFolder, "files");
  // The page cannot read the disk. The files are read here and handed in as base64, which passes
  // as an ordinary string.
  const files = readdirSync(folder).map((name) => readFileSync(path.join(folder, name), "base64"));
  return page.evaluate(async (contents) => {
    const sounds = [];
    for (const content of contents) {
      const bytes = Uint8Array.from(atob(content), (letter) => letter.charCodeAt(0));
      // Decoding converts the sound to the rate of the context, here 8000 samples a second, so a
      // tenth of a second is 800 samples whatever rate the file had.
      const sound = await new OfflineAudioContext(1, 1, 8000).decodeAudioData(bytes.buffer);
      const samples = sound.getChannelData(0);
      const tenth = sound.sampleRate / 10;
      let loud = 0;
      for (let at = 0; at < samples.length; at += tenth) {
        // A tenth counts as loud as soon as one of its samples is beyond 0.05 in either direction.
        // With 25 such tenths, loudSeconds is 2.5, and pauses shorter than a tenth may go
        // unnoticed.
        if (samples.subarray(at, at + tenth).some((sample) => Math.abs(sample) > 0.05)) loud++;
      }
      sounds.push({ seconds: sound.duration, loudSeconds: loud / 10 });
    }
    return sounds;
  }, files);
}

test("a lecture is recorded beside its notes, and each note plays what was said when it was written", async () => {
  application = await Application.start(withMicrophone());
  const page = await application.window();
  // Taken before the recording is started, so that `longest` is an upper bound: the note cannot
  // have been written later in the recording than that.
  const before = Date.now();
  await startRecording(page, "Photosynthesis");
  await page.waitForTimeout(3000);
  await press(page, "Light is caught");
  const longest = (Date.now() - before) / 1000;
  await page.waitForTimeout(1000);
  // The bar is for when no recorder is open.
  await expect.poll(() => page.getByRole("region", { name: "Recording", exact: true }).count()).toBe(0);
  // Somebody looks what else could be recorded, and closes the choice.
  await page.evaluate(() => {
    // Stands in for the choice of a screen or window, which a driver cannot close. The browser
    // rejects with this same error when a person cancels it.
    navigator.mediaDevices.getDisplayMedia = () => Promise.reject(new DOMException("", "NotAllowedError"));
  });
  await page.getByRole("button", { name: "Recording options" }).click();
  await page.getByText("Audio source").click();
  await page.getByRole("menuitemradio", { name: "Audio From Your Computer" }).click();
  await recorderOf(page).getByRole("button", { name: "Pause" }).click();
  await recorderOf(page).getByText("Paused").waitFor();
  await recorderOf(page).getByRole("button", { name: "Resume" }).click();
  await page.waitForTimeout(3000);
  await recorderOf(page).getByRole("button", { name: "Finish" }).click();

  const time = page.locator(".audio-note-time");
  await expect.poll(() => time.allTextContents()).toEqual([expect.stringMatching(/^00:\d\d$/)]);
  // The two last digits are the seconds. This holds only below one minute, which the pattern
  // before it has made sure of.
  const secondsOfNote = Number((await time.textContent())!.slice(-2));
  // Three seconds were waited for before the words were typed, so an earlier time would mean that
  // the note is tied to the wrong moment.
  expect(secondsOfNote).toBeGreaterThanOrEqual(3);
  expect(secondsOfNote).toBeLessThanOrEqual(longest);
  await time.click();
  const position = page.getByRole("slider", { name: "Position" });
  await expect.poll(async () => Number(await position.inputValue())).toBeGreaterThan(3);
  await expect.poll(() => time.getAttribute("data-active")).not.toBeNull();
  // The second file goes on where the first one ends.
  await expect.poll(async () => Number(await position.inputValue())).toBeGreaterThan(6.5);
  const sounds = await recordedSound(page);
  expect(sounds.length).toBe(2);
  // Each file has to hold sound for itself: one of 4 seconds needs more than 1.2 loud ones. A sum
  // over both would hide a silent second file.
  for (const { seconds, loudSeconds } of sounds) expect(loudSeconds / seconds).toBeGreaterThan(0.3);

  // The blank pauses, and the next words go on where the caret was.
  await page.locator(".outline-text").click();
  await press(page, "End");
  await time.click();
  await page.getByRole("button", { name: "Pause" }).waitFor();
  // The button Pause shows that the sound is playing. Were the blank typed as well, the line would
  // read "Light is caught , " after the next keys.
  await press(page, "Space");
  await page.getByRole("button", { name: "Play", exact: true }).waitFor();
  await press(page, ", ");
  await expect.poll(() => indentedLines(page)).toEqual(["Light is caught, "]);
  await time.click();
  // Here the sound plays again, but Enter and letters belong to the notes: they make a new line
  // and do not pause.
  await press(page, "Enter", "x");
  await expect.poll(() => indentedLines(page)).toEqual(["Light is caught, ", "x"]);
  // The four strokes take back the x, the line break, the blank and the comma. "Light is caught"
  // is left, to which " by leaves" is added below.
  await press(page, "Backspace", "Backspace", "Backspace", "Backspace");

  // Whoever writes goes on when more is recorded.
  await page.getByRole("button", { name: "Record more" }).click();
  await recorderOf(page).getByRole("button", { name: "Finish" }).waitFor();
  await press(page, " by leaves");
  await expect.poll(() => indentedLines(page)).toEqual(["Light is caught by leaves"]);

  // Alone in the window, the recording brings its notes for what is typed next.
  await recorderOf(page).getByRole("button", { name: "Finish" }).click();
  await page.getByRole("button", { name: "New tab" }).click();
  await page.locator("aside [data-row]", { hasText: "Recording" }).click();
  // With a single pane, the notes are not on the screen when the recording goes on. The words
  // typed next must bring them there and begin a line of their own.
  await expect.poll(() => page.locator("[data-pane-id]").count()).toBe(1);
  await page.getByRole("button", { name: "Record more" }).click();
  await press(page, "by day");
  await expect.poll(() => indentedLines(page)).toEqual(["Light is caught by leaves", "by day"]);
});

test("who plays a sound or a film within the notes goes on writing them", async () => {
  application = await Application.start();
  const page = await application.window();
  await writeDocument(page, "Birds", "/sound");
  await press(page, "Enter");
  const chooseFile = page.getByRole("dialog").locator("input[type=file]");
  await chooseFile.setInputFiles({ name: "Song.wav", mimeType: "audio/wav", buffer: soundFile() });
  const play = page.locator(".line-audio").getByRole("button", { name: "Play" });
  await play.waitFor();
  await press(page, "Enter", "/video");
  await page.getByText("/vid", { exact: true }).waitFor();
  await press(page, "Enter");
  await chooseFile.setInputFiles({ name: "Flight.webm", mimeType: "video/webm", buffer: await makeFilm(page) });
  const film = page.locator("video");
  await film.waitFor();
  // The letters a, b and c are typed before the sound plays, after it was started, and after the
  // film was started. "abc" in the last line proves that no letter was lost and that the caret
  // came back each time.
  await press(page, "Enter", "a");

  await play.click();
  await press(page, "b");
  const { x, y, height } = (await film.boundingBox())!;
  // The button that plays the film is part of the browser's own controls, which locators don't
  // reach. The click therefore goes to a place counted from the lower left corner, and the time of
  // the film tells whether it has hit.
  await page.mouse.click(x + 17, y + height - 32);
  await expect.poll(() => film.evaluate((element) => (element as HTMLVideoElement).currentTime)).toBeGreaterThan(0);
  // The film's own controls have the keys until it has begun.
  await page.locator(".outline-text:focus").waitFor();
  await press(page, "c");
  await expect.poll(async () => (await indentedLines(page)).at(-1)).toBe("abc");
});

test("a sound is recorded where the caret was, also in the answer of a card, and one that is discarded leaves no trace", async () => {
  application = await Application.start(withMicrophone());
  const page = await application.window();
  await writeDocument(page, "Spanish", "la mesa >> the table ");
  const record = async () => {
    await press(page, "/sound", "Enter");
    await page.getByRole("dialog").getByText("Record", { exact: true }).click();
    await page.getByRole("button", { name: "Start Recording" }).click();
    // Only a running recording can be finished, so whoever calls this goes on when the sound is
    // really being recorded.
    await page.getByRole("dialog").getByRole("button", { name: "Finish" }).waitFor();
  };
  const line = page.locator(".outline-text").first();
  const sound = line.locator(".line-audio");
  await record();
  await expect.poll(() => line.textContent()).toMatch(/^la mesa → the table .*Recording/);
  await press(page, "Escape");
  // The recording goes on without its dialog, and these words are typed behind it. Later the
  // finished sound must stand between "the table" and "or the board", not at the end of the line.
  await press(page, "or the board");
  await someSound(page);
  await page.getByRole("button", { name: "Finish" }).click();
  await sound.getByRole("button", { name: "Play" }).waitFor();
  await expect.poll(() => line.textContent()).toMatch(/the table .*0:0\d.*or the board$/);

  await press(page, "End", " ");
  await record();
  // A sound has its place in the line while it is still being recorded. Waiting for the second one
  // first gives the later count of 1 its meaning: it was there and has gone.
  await expect.poll(() => sound.count()).toBe(2);
  await page.getByRole("dialog").getByRole("button", { name: "Discard" }).click();
  await page.getByRole("button", { name: "OK" }).click();
  await expect.poll(() => sound.count()).toBe(1);
});

test("beside another window, the lines that are written during a recording stay above its bar", async () => {
  application = await Application.start(withMicrophone());
  const page = await application.window();
  await page.setViewportSize({ width: 900, height: 600 });
  await startRecording(page, "Photosynthesis");
  // Measured once, before the first line is written: the upper edge of the bar is the limit for
  // all sixteen lines. They are written in a low window so that they come near it.
  const bar = (await page.getByRole("region", { name: "Recording" }).boundingBox())!;
  for (let line = 0; line < 16; line++) {
    await press(page, "light", "Enter");
    const { y, height } = (await page.locator(".outline-text:focus").boundingBox())!;
    expect(y + height).toBeLessThanOrEqual(bar.y);
  }
});

test("a recording that can't start leaves nothing behind", async () => {
  // Started without the microphone that the other recordings get, so that the start fails after
  // the document for the lecture has been asked for.
  application = await Application.start();
  const page = await application.window();
  await writeDocument(page, "Photosynthesis", "Light");
  await page.getByRole("button", { name: "New document or folder" }).last().click();
  await page.getByText("Record lecture").click();
  await page.getByRole("button", { name: "Start Recording" }).click();
  await page.getByText("No microphone was found.").waitFor();
  await expect.poll(() => page.locator("aside").getByText("Untitled").count()).toBe(0);
  expect(await recorderOf(page).count()).toBe(0);
  expect(await indentedLines(page)).toEqual(["Light"]);
});

test("the recorder stays when the notes of its recording are undone, and a line's sound ends no lecture", async () => {
  application = await Application.start(withMicrophone());
  const page = await application.window();
  await startRecording(page, "Photosynthesis");
  await press(page, "/sound");
  await press(page, "Enter");
  await page.getByRole("dialog").getByText("Record", { exact: true }).click();
  await page.getByText("Another recording is running.").waitFor();
  await press(page, "Escape");
  const notes = page.locator("aside").getByText("Photosynthesis", { exact: true });
  await notes.waitFor();
  // How many steps the undo needs is not fixed, so each round of the poll undoes one more and
  // looks again, until the notes have left the sidebar.
  await expect
    .poll(async () => {
      await press(page, "Control+z");
      return notes.count();
    })
    .toBe(0);
  // The notes are gone by now, yet the recorder must still be there, take sound and end in
  // something that can be played.
  await recorderOf(page).getByRole("button", { name: "Highlight" }).waitFor();
  await someSound(page);
  await recorderOf(page).getByRole("button", { name: "Finish" }).click();
  await page.getByRole("slider", { name: "Position" }).waitFor();
});

test("other notes open during a recording only once it may end, and then it is kept", async () => {
  const options = withMicrophone();
  application = await Application.start(options);
  const page = await application.window();
  const choose = async (name: string) => {
    await page.locator("[data-test=knowledge-base-menu]").click();
    await page.getByRole("menu").getByText(name, { exact: true }).click();
  };
  const whileItLoads = async (run: () => Promise<unknown>) => {
    // The wait begins before the action, because a page that loads quickly could otherwise be done
    // before anybody listens. It is awaited only afterwards.
    const loaded = page.waitForEvent("load");
    await run();
    await loaded;
  };
  await page.getByText("Write your first note").waitFor();
  // Taken before there is a second knowledge base, and kept for the end, when Physics is open but
  // the recording lies with the first notes.
  const notesFolder = notesFolderIn(application.homeFolder);
  await choose("New knowledge base");
  await page.keyboard.type("Physics");
  await whileItLoads(() => press(page, "Enter"));
  await page.getByText("Write your first note").waitFor();
  await writeDocument(page, "Waves");
  await page.locator("aside").getByText("Waves").waitFor();
  const link = new URL(page.url()).pathname.slice(1);
  await whileItLoads(() => choose("My notes"));

  await startRecording(page, "Photosynthesis");
  const address = page.url();
  const question = page.getByText("A recording is running. Do you want to end it?");
  await choose("Physics");
  await question.waitFor();
  await page.getByRole("button", { name: "Cancel" }).click();
  // A link that is handed to another start of the application must ask the same question as the
  // menu. Cancelling it has to leave the address as it was and the recording running.
  await application.startAgain({ ...options, args: [`kessaro://${link}`] });
  await question.waitFor();
  await page.getByRole("button", { name: "Cancel" }).click();
  await question.waitFor({ state: "detached" });
  await expect.poll(() => page.url()).toBe(address);
  await recorderOf(page).getByText("Recording", { exact: true }).waitFor();
  await page.waitForTimeout(3000);
  await choose("Physics");
  // Only now does the page load the other notes. The recording must have reached its file although
  // nobody pressed Finish.
  await whileItLoads(() => page.getByRole("button", { name: "Leave" }).click());
  await page.locator("aside").getByText("Waves").waitFor();
  const [{ seconds, loudSeconds }] = await recordedSound(page, notesFolder);
  expect(seconds).toBeGreaterThan(3);
  expect(loudSeconds).toBeGreaterThan(seconds / 3);
});

test.skipIf(!mayMount)("a full disk costs nothing of a recording once there is room again", async () => {
  disk = new SmallDisk(60);
  application = await Application.start({ ...withMicrophone(), dataFolder: disk.folder });
  const page = await application.window();
  await startRecording(page, "Long lecture");
  const startedAt = Date.now();
  await page.waitForTimeout(2000);
  disk.fill();
  await page.getByText("The disk takes no more of your recording.").waitFor();
  // What is said in these four seconds finds no room on the disk. It can only be in the file later
  // if the application keeps it until there is room again.
  await page.waitForTimeout(4000);
  disk.makeRoom();
  await expect.poll(() => page.getByText("The disk takes no more of your recording.").count()).toBe(0);
  await page.waitForTimeout(1000);
  // Read before Finish is pressed, so it is no more than what should have been recorded. If 8
  // seconds have passed, the file must last longer than 7.5, which a gap of four seconds would not
  // allow.
  const seconds = (Date.now() - startedAt) / 1000;
  await recorderOf(page).getByRole("button", { name: "Finish" }).click();
  await page.getByRole("slider", { name: "Position" }).waitFor();
  const [sound] = await recordedSound(page);
  expect(sound!.seconds).toBeGreaterThan(seconds - 0.5);
});
