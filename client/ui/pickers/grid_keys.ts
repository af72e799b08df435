/** How many cells further an arrow key leads in a grid; nothing for other keys. */
export function stepInGrid(key: string, columns: number): number | undefined {
  return { ArrowLeft: -1, ArrowRight: 1, ArrowUp: -columns, ArrowDown: columns }[key];
}
