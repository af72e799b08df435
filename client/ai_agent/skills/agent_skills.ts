import type { AIAgentContextSnapshot } from "../contexts/context_text.ts";
import { lessonIn } from "../contexts/lesson_state.ts";
import { DOCUMENT_DIALECT } from "./document_dialect.ts";

interface AgentSkill {
  description: string;
  instructions: string;
}

/** What the tutor reads before it does something that needs care. The rest of its instructions stand on the backend. */
const agentSkills: Readonly<Record<string, AgentSkill>> = {
  write_documents: {
    description: "Write documents, lines and flashcards with create_doc, append_doc and edit_zib.",
    instructions: DOCUMENT_DIALECT,
  },
  interactive_lesson_tutor: {
    description: "Teach within an open interactive lesson.",
    instructions:
      "A lesson is open. Its state stands in the context, later only what has changed. Speak about the slide that the student sees. Never give away the answer of a question that has not been answered: ask, or give a hint. Keep replies short, so that the lesson goes on.",
  },
  study_session_tutor: {
    description: "Accompany a study session for a course.",
    instructions:
      "The student works through a period of guided study. Help with what they have planned, from the PDFs of the session and the notes of the course. Propose changes of the plan, and make none without being asked.",
  },
};

/** What belongs to what is on screen is loaded before the model asks for it. */
export function skillOfContext({ primary_context, additional_contexts }: AIAgentContextSnapshot): string | undefined {
  const contexts = [primary_context, ...additional_contexts];
  if (lessonIn(contexts)) return "interactive_lesson_tutor";
  return contexts.some((context) => context?.type === "study_plan") ? "study_session_tutor" : undefined;
}

/** For the model. Names that stand for nothing are told, with those that do. */
export function loadSkills(names: readonly string[], loaded: Set<string>): { ok: boolean } & Record<string, unknown> {
  const unknown = names.filter((name) => !Object.hasOwn(agentSkills, name));
  if (unknown.length > 0) {
    const list = Object.entries(agentSkills).map(([name, { description }]) => `${name} (${description})`);
    return { ok: false, error: `Skill not found: ${unknown.join(", ")}. There are: ${list.join(" ")}` };
  }
  for (const name of names) loaded.add(name);
  return { ok: true, skills: names.map((name) => ({ name, instructions: agentSkills[name]!.instructions })) };
}
