import { orAfter } from "#client/runtime/waiting/sleep.ts";
import { SimpleFlag } from "#libs/shared/simple_flag.ts";

/** Silent writes are short, but some of them write texts themselves, and those must not wait for their own end. */
const LONGEST_WAIT_MS = 500;
/** What is written apart may be a deck of some hundred cards, on a busy computer. */
const LONGEST_WAIT_FOR_APART_MS = 2000;

let pauses = 0;
/** Edits of the user that are being written, and those that wait to begin. */
let edits = 0;
let waitingEdits = 0;
let isWritingApart = false;
const mayEdit = new SimpleFlag("isRecordingForUndo", true);
const isEditing = new SimpleFlag("isWritingUserEdit");

function tell(): void {
  mayEdit.set(pauses === 0 && !isWritingApart);
  isEditing.set(edits + waitingEdits > 0);
}

/** Stops recording for undo and redo until the answered function is called. Pauses are counted. */
export function pauseUndoRecording(): () => void {
  pauses++;
  tell();
  return () => {
    pauses--;
    tell();
  };
}

/**
 * An edit of the user begins as soon as nothing is written that is no part of it. Until the answered function is called,
 * everything is recorded, whatever begins silently meanwhile: half an edit could only be taken back by half.
 */
export async function beginUserEdit(): Promise<() => void> {
  waitingEdits++;
  tell();
  if (edits === 0 && !mayEdit.triggered) {
    await orAfter(isWritingApart ? LONGEST_WAIT_FOR_APART_MS : LONGEST_WAIT_MS, mayEdit.waitUntilTrue());
  }
  waitingEdits--;
  edits++;
  return () => {
    edits--;
    tell();
  };
}

/** For one write at a time that takes turns with edits. It begins when there is none; those that come wait for its end. */
export async function beginWritingApart(): Promise<() => void> {
  while (isEditing.triggered) await isEditing.waitUntilFalse();
  isWritingApart = true;
  tell();
  return () => {
    isWritingApart = false;
    tell();
  };
}

/** Whether what is written now belongs to nothing that the user has just done. An edit that could not wait comes first. */
export function isWrittenApart(): boolean {
  return isWritingApart && edits === 0;
}

export function isUndoRecordingPaused(): boolean {
  return pauses > 0 && edits === 0 && !isWritingApart;
}
