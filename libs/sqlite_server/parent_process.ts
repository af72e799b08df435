import {
  PORT_PREFIX,
  PORT_RECEIVED,
  type SqliteBackupStage,
  type SqliteServerMessage,
} from "#libs/shared/sqlite_wire.ts";

/** Shows the message to the user, in every window. */
export function sendErrorToRenderer(message: string): void {
  send({ type: "error-toast", message });
}

export function reportBackupStage(stage: SqliteBackupStage): void {
  send({ type: "sqlite-backup-stage", stage });
}

/** Tells the port every second until the parent has heard it. */
export function reportPort(port: number): void {
  const report = () => sendText(PORT_PREFIX + port);
  const repetition = setInterval(report, 1000);
  process.on("message", function stopReporting(message) {
    if (message !== PORT_RECEIVED) return;
    clearInterval(repetition);
    process.off("message", stopReporting);
  });
  report();
}

function send(message: SqliteServerMessage): void {
  sendText(JSON.stringify(message));
}

/** Never fails: the parent may be gone. */
function sendText(text: string): void {
  if (!process.connected) return;
  process.send?.(text, undefined, undefined, (error) => {
    if (error) console.warn("Failed to send a message to the parent process", error.message);
  });
}
