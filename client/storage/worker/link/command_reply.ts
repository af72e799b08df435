import { type CommandHandlers, type LinkerRef, transferablesOf } from "./gigalink.ts";
import { type CommandCall, type LinkMessage, toSentError } from "./linker_messages.ts";

export interface Reply {
  message: LinkMessage;
  transfer: Transferable[];
}

/** Runs a command that a peer has sent and answers what to send back. */
export async function replyToCommand(
  handlers: CommandHandlers,
  sender: LinkerRef,
  { id, command, args }: CommandCall,
): Promise<Reply> {
  try {
    if (!Object.hasOwn(handlers, command)) {
      const known = Object.keys(handlers).join(", ");
      throw new Error(`Command=${command} not found! Known commands are: ${known}`);
    }
    const res = await handlers[command](sender, ...args);
    return { message: { type: "commandHandled", data: { id, command, res } }, transfer: transferablesOf([res]) };
  } catch (error) {
    return { message: { type: "commandRaisedException", data: { id, command, ...toSentError(error) } }, transfer: [] };
  }
}
