import type { QueryBatch } from "./sqlite_wire.ts";

/** Words inside these are no SQL. */
const quotedTextOrComment = /'[^']*'|"[^"]*"|`[^`]*`|\[[^\]]*\]|--[^\n]*|\/\*[\s\S]*?(?:\*\/|$)/g;

/** A read taken for a write only waits longer, a write taken for a read can be lost: when in doubt they match. */
const writePatterns = [
  /\binsert\b/i,
  /\bupdate\b/i,
  /\bdelete\b/i,
  /\breplace\s+into\b/i,
  /\b(?:create|drop|alter)\b/i,
  /^[\s;]*(?:vacuum|reindex|analyze|attach|detach|begin|commit|end|rollback|savepoint|release)\b/i,
  /^[\s;]*pragma\b(?!\s+(?:\w+\.)?(?:table|index)_)/i,
];

const transactionControl = /^(?:[\s;]|--[^\n]*\n|\/\*[\s\S]*?\*\/)*(?:begin|commit|end|rollback|savepoint|release)\b/i;

/** Whether the batch may change data or the schema. */
export function hasWriteQueries(batch: QueryBatch): boolean {
  return someStatement(batch, (text) => {
    const sql = text.replace(quotedTextOrComment, " ");
    return writePatterns.some((pattern) => pattern.test(sql));
  });
}

export function controlsTransactions(batch: QueryBatch): boolean {
  return someStatement(batch, (text) => transactionControl.test(text));
}

/**
 * Whether a batch has to queue in the runner. Only plain reads may pass the queue, so that a long import doesn't hold up every window. A write
 * that did would join the transaction that happens to be open, and be undone with it.
 */
export function useSequentialQueries(batch: QueryBatch, hasTransactionOpts: boolean): boolean {
  return hasTransactionOpts || hasWriteQueries(batch);
}

function someStatement(batch: QueryBatch, test: (text: string) => boolean): boolean {
  const queries = batch.type === "prepared" ? [batch.query] : batch.values;
  return queries.some((query) => test(query.text));
}
