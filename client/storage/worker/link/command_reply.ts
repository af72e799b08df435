import { type CommandHandlers, type LinkerRef, transferablesOf } from "./gigalink.ts";
import { type CommandCall, type LinkMessage, toSentError } from "./linker_messages.ts";

/** Runs a command that a peer has sent, and sends back what has come of it. A result that cannot be sent is a failure. */
export async function answerCommand(
  handlers: CommandHandlers,
  sender: LinkerRef,
  { id, command, args }: CommandCall,
  post: (reply: LinkMessage, transfer?: Transferable[]) => void,
): Promise<void> {
  try {
    if (!Object.hasOwn(handlers, command)) {
      const known = Object.keys(handlers).join(", ");
      throw new Error(`Command=${command} not found! Known commands are: ${known}`);
    }
    const res = await handlers[command]!(sender, ...args);
    post({ type: "commandHandled", data: { id, command, res } }, transferablesOf([res]));
  } catch (error) {
    post({ type: "commandRaisedException", data: { id, command, ...toSentError(error) } });
  }
}
