/*
 * Lets the model load instructions and find commands, but not run them. A command is looked up by
 * name among those that can be used at that moment, and the answer has two parts: a result that
 * tells the model what happened, and a proposal that describes the button for the user. Nothing
 * here is kept between calls except the names of loaded skills, which the caller's context holds.
 */
import { z } from "zod";
import { CommandLookup } from "#client/editor/commands/command_lookup.ts";
import type { SlashCommand } from "#client/editor/commands/slash_command.ts";
import { SlashCommandController } from "#client/editor/commands/slash_command_controller.ts";
import { agentWindow } from "../needs.ts";
import { loadSkills } from "../skills/agent_skills.ts";
import { type AIAgentToolHandler, makeToolErrorResult } from "./tool_handler.ts";

const MOST_SUGGESTIONS = 8;

/** Those that can be used now. From the chat they are about the document in use, not about its lines. */
export function listCommands(): SlashCommand[] {
  // Built anew for each call, since what can be used depends on the document that is open.
  const lookup = new CommandLookup(agentWindow().documentOutline(), { withoutLines: true });
  return new SlashCommandController(lookup, { includeOmnibarOnlyCommands: true }).getCommands();
}

/** What the application can do, and how the model does it well. */
export const commandTools: Readonly<Record<string, AIAgentToolHandler>> = {
  load_skill: {
    args: z.object({ names: z.array(z.string()).min(1) }),
    // The set belongs to the context and is added to in place. One unknown name makes the whole
    // call fail, and then none is added.
    execute: async ({ names }, { loadedSkillNames }) => ({ result: loadSkills(names, loadedSkillNames) }),
  },

  list_commands: {
    args: z.object({}),
    execute: async () => ({
      result: { ok: true, commands: listCommands().map(({ name, description }) => ({ name, description })) },
    }),
  },

  show_command: {
    args: z.object({ name: z.string().trim() }),
    async execute({ name }) {
      const commands = listCommands();
      // Some names end with what they are about, such as "(Document)".
      const command =
        commands.find((each) => each.name === name) ??
        commands.find((each) => each.name.replace(/ \([^)]*\)$/, "") === name);
      // The search above minds upper and lower case, this one does not: "undo" would miss "Undo"
      // but suggest it. A blank name is contained in every name, so it brings the first eight.
      if (!command) {
        const similar = commands.filter((each) => each.name.toLowerCase().includes(name.toLowerCase()));
        const names = similar.slice(0, MOST_SUGGESTIONS).map((each) => each.name);
        const suggestion = names.length > 0 ? `. Did you mean: ${names.join(", ")}` : "";
        return makeToolErrorResult(`Command not found: ${name}${suggestion}`);
      }
      const message =
        "An omnibar command widget has been shown to the user. They may press a button to run the command. Do NOT claim the command has run yet; tell them to click the button instead.";
      return {
        result: { ok: true, message },
        proposal: { kind: "command", name: command.name, description: command.description },
      };
    },
  },
};
