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
  /** Tags can be taken back from the card, also long afterwards. */
  state: "pending" | "saved" | "undone";
  /** The notes that the press has made or changed. */
  madeZibIds?: readonly string[];
  tagZibId?: string;
};

export type AgentProposal =
  | { kind: "create_document"; title: string; markdownText: string; position: Position; images: readonly string[] }
  | { kind: "append_to_document"; zibId: string; markdownText: string; position: Position; images: readonly string[] }
  | { kind: "replace_zib"; zibId: string; markdownText: string; images: readonly string[] }
  | { kind: "delete"; zibId: string }
  | { kind: "tag"; tagName: string; zibIds: readonly string[] }
  | { kind: "simple_table"; zibId?: string; title: string; rows: readonly (readonly string[])[] }
  | { kind: "flashcards"; zibId?: string; title: string; text?: string }
  | { kind: "command"; name: string; description?: string };

export type Position = "top" | "bottom";
