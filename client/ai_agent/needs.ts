import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { service } from "#libs/shared/service.ts";

/** The window around the chat. */
export const agentWindow = service<{
  /** The documents on screen, the one in use first. */
  openDocumentIds(): readonly string[];
  /** The lines that are selected there. */
  selectedZibIds(): readonly string[];
  /** In the sidebar, or by itself on screens that have none. */
  showChat(): void;
  /** Also closes it. */
  toggleChat(): void;
  showChatFullScreen(): void;
  /** With everything around it: panes that show the document, and the way back. */
  deleteDocument(document: ZibObject): Promise<void>;
}>("agentWindow", {
  openDocumentIds: () => [],
  selectedZibIds: () => [],
  showChat() {},
  toggleChat() {},
  showChatFullScreen() {},
  async deleteDocument() {},
});

/** The words of PDFs. */
export const pdfPages = service<{
  /** From page to page, counted from 1 and both included. Each stands below "PAGE 1:" and so on. */
  read(pdf: ZibObject, from: number, to: number): Promise<{ text: string; pageCount: number }>;
}>("pdfPages", { read: async () => ({ text: "", pageCount: 0 }) });
