/*
 * Runs the layout on a small binary tree whose vertices all start on one spot, until it rests, and
 * then measures the positions. The bounds are loose, since the forces settle on a compromise
 * between springs, pushes and gravity.
 */
import { expect, test } from "vitest";
import { GraphViewerSim } from "./graph_simulation.ts";
import { GraphEdgeType } from "./graph_view.ts";

test("a layout comes to rest with linked notes side by side, none on another, and children below", () => {
  const count = 40;
  const ids = Array.from({ length: count }, (_, place) => 100 + place);
  const sim = new GraphViewerSim({
    vertexIds: ids,
    radii: ids.map(() => 5),
    locked: ids.map((_, place) => place === 1),
    // A tree, and an edge to a vertex that is not shown.
    edgeStarts: [...ids.slice(1), 100],
    edgeEnds: [...ids.slice(1).map((_, place) => 100 + (place >> 1)), 7],
    edgeTypes: ids.map(() => GraphEdgeType.PARENT),
    initialPositionsXY: ids.flatMap(() => [0, 0]),
    settings: {
      springLength: 40,
      springK: 0.2,
      hierarchyDownForce: 1,
      centerForce: 0.001,
      damping: 0.2,
      collisionForce: 0.5,
      bounceForce: 2,
      centerNodeId: 100,
    },
  });
  // Starting at infinity lets the first step run; if 3000 steps don't suffice, the next check
  // fails.
  let speed = Number.POSITIVE_INFINITY;
  for (let step = 0; step < 3000 && speed > 0.01; step++) speed = sim.step();
  expect(speed).toBeLessThanOrEqual(0.01);
  const at = (place: number) => [...sim.positionsXY.subarray(2 * place, 2 * place + 2)] as [number, number];
  const distance = (one: number, other: number) => Math.hypot(at(one)[0] - at(other)[0], at(one)[1] - at(other)[1]);
  expect(at(1)).toEqual([0, 0]);
  const pairs = ids.flatMap((_, one) => ids.slice(0, one).map((_, other) => distance(one, other)));
  // Two radii of 5 touch at 10, so a slight overlap of up to 1 is allowed.
  expect(Math.min(...pairs)).toBeGreaterThan(9);
  // Child `place + 1` has parent `place >> 1`: vertices 3 and 4 hang under 1. Larger y is further
  // down.
  const steps = ids
    .slice(1)
    .map((_, place) => ({ length: distance(place + 1, place >> 1), down: at(place + 1)[1] - at(place >> 1)[1] }));
  expect(Math.max(...steps.map(({ length }) => length))).toBeLessThan(120);
  expect(steps.filter(({ down }) => down > 0).length).toBeGreaterThan(steps.length / 2);
});
