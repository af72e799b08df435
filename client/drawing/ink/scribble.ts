import { boxAroundPoints, type Point, turnAbout } from "../items/points.ts";

const FEWEST_SWINGS = 5;
/** Parts of its length. */
const SHORTEST_SWING = 0.5;
/** Parts of the length of a swing: letters and waves have more room between their strokes. */
const WIDEST_GAP = 0.25;
/** Level, upright, and the two between them. */
const DIRECTIONS = [0, 1, 2, 3].map((n) => (n * Math.PI) / 4);

/** Of a line that goes to and fro over one place, each way on its own. Nothing for other lines. */
export function swingsOfScribble(points: readonly Point[]): Point[][] | undefined {
  const origin = { x: 0, y: 0 };
  const [turns] = DIRECTIONS.map((angle) => {
    const level = points.map((point) => turnAbout(point, origin, angle));
    const { width, height } = boxAroundPoints(level)!;
    const xs = level.map(({ x }) => x);
    const turns = turnsOf(xs, width * SHORTEST_SWING);
    return height < turns.length * width * WIDEST_GAP ? turns : [];
  }).sort((a, b) => b.length - a.length);
  if (turns!.length <= FEWEST_SWINGS) return undefined;
  return turns!.slice(1).map((to, i) => points.slice(turns![i], to + 1));
}

/** Where the values stop to grow or to fall, by the index. Smaller ups and downs don't count. */
function turnsOf(values: readonly number[], least: number): number[] {
  const turns: number[] = [];
  let [farthest, way] = [0, 1];
  for (const [i, value] of values.entries()) {
    const gone = (value - values[farthest]!) * way;
    if (gone < -least) {
      turns.push(farthest);
      way = -way;
    }
    if (gone > 0 || gone < -least) farthest = i;
  }
  return turns;
}
