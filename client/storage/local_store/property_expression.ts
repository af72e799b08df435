/** How SQL reads a field of a stored document: from a column of its own if it has one, else from the JSON text. */
export function propertyExpression(property: string, columns: { name: string }[]): string {
  const hasColumn = property === "_id" || columns.some(({ name }) => name === property);
  return hasColumn ? property : `json_extract(doc, ${jsonPath(property)})`;
}

/** The literal JSON path of a top-level field, for names that the program chose. */
export function jsonPath(field: string): string {
  if (!isPlainFieldName(field)) throw new Error(`Not a field name for SQL: ${field}`);
  return `'$."${field}"'`;
}

export function isPlainFieldName(field: string): boolean {
  return /^[\w ,.:/-]+$/.test(field);
}

/** Table names come from the program too. */
export function tableIdentifier(table: string): string {
  if (!/^\w+$/.test(table)) throw new Error(`Not a table name: ${table}`);
  return table;
}
