/** A failure whose message is written for the user. It passes through jobs unchanged and harms nothing. */
export class MessageError extends Error {
  override readonly name = "MessageError";
}
