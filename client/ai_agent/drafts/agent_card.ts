import type { ImageElement } from "#client/records/rich_text.ts";

/**
 * What the agent proposes. It changes nothing until the user presses its button, and it is read anew then: names and texts on
 * the card are those of the notes, not of the proposal.
 */
export type AgentCard = AgentProposal & {
  /** Where it belongs, whatever knowledge base is open when it is saved. */
  knowledgeBaseId: string;
  /**
   * For what its press makes, chosen before. When the application ends between the writing and `state`, the note with this id tells
   * that it was saved, and the next press makes no second one.
   */
  newZibId?: string;
  /** Those that its text names, as the notes show them that the model was told of. */
  pictures?: readonly ImageElement[];
  /** Tags can be taken back from the card, also long afterwards. */
  state: "pending" | "saved" | "undone";
  /** The notes that the press has made or changed. */
  madeZibIds?: readonly string[];
  tagZibId?: string;
};

export type AgentProposal = WrittenProposal | OfferedAction;

/** Its press writes notes, once. */
export type WrittenProposal =
  | {
      kind: "create_document";
      title: string;
      markdownText: string;
      position: Position;
      images: readonly string[];
      /** Lessons can be made of it. */
      isLessonSource?: boolean;
    }
  | { kind: "append_to_document"; zibId: string; markdownText: string; position: Position; images: readonly string[] }
  /** `shown`: the line as the model knew it. */
  | { kind: "replace_zib"; zibId: string; markdownText: string; images: readonly string[]; shown?: string }
  | { kind: "delete"; zibId: string }
  | { kind: "tag"; tagName: string; zibIds: readonly string[] }
  /** `dueDay` as "YYYY-MM-DD". */
  | { kind: "todo"; title: string; parentId?: string; dueDay?: string }
  /** What the tutor is to call the user. */
  | { kind: "user_name"; name: string }
  | { kind: "simple_table"; zibId?: string; title: string; rows: readonly (readonly string[])[] }
  | { kind: "tag_table"; zibId?: string; title: string; columns: readonly TableColumn[]; rows: readonly TableRow[] };

/** Its press leads to a feature, which asks for the rest. It can be pressed again. */
export type OfferedAction =
  | { kind: "flashcards" | "practice_exam"; zibIds?: readonly string[]; title: string; text?: string }
  | { kind: "exam_schedule"; zibId?: string }
  | { kind: "study_guide"; zibId: string }
  | { kind: "study_activity"; zibId: string; activity: string }
  | { kind: "lesson_topics"; topic: string; options: readonly string[] }
  | { kind: "pdf_page"; zibId: string; page: number }
  | { kind: "image"; url: string }
  /** To be read. */
  | { kind: "address"; url: string }
  | { kind: "help_article"; title: string; url: string; summary?: string }
  | { kind: "support"; reason: string }
  | { kind: "command"; name: string; description?: string };

const offered: readonly AgentProposal["kind"][] = [
  ...(["flashcards", "practice_exam", "exam_schedule", "study_guide", "study_activity", "lesson_topics"] as const),
  ...(["help_article", "support", "command", "pdf_page", "image", "address"] as const),
];

type Rest = Omit<AgentCard, keyof AgentProposal>;

export const isOfferedAction = (card: AgentCard): card is OfferedAction & Rest => offered.includes(card.kind);

export type Position = "top" | "bottom";

export interface TableColumn {
  name: string;
  type?: "text" | "single_select" | "multi_select";
  options?: readonly string[];
  shouldAIAutofill?: boolean;
  shouldEnableTTS?: boolean;
  shouldEnableCards?: boolean;
  cardDirection?: "forward" | "backward" | "both";
}

export interface TableRow {
  name: string;
  /** By the exact names of the columns. */
  cells: Readonly<Record<string, string | readonly string[]>>;
}
