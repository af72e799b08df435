/*
 * Drives the camera without a screen and checks two rules. The plane point under the pointer stays
 * put while zooming, even where the zoom hits its limits, and a glide slows down until it ends.
 * Both tests stand in for the frame loop by calling the tick methods themselves.
 */
import { expect, test } from "vitest";
import { GraphCamera, LEAST_ZOOM, MOST_ZOOM } from "./graph_camera.ts";

test("a turn of the wheel zooms around the pointer, and never out of the picture", () => {
  const camera = new GraphCamera();
  camera.lookAt({ x: 100, y: 50 }, 0.2, 800, 600);
  const pointer = { x: 300, y: 200 };
  // At zoom 0.2 the corner lies at (-1900, -1450), so the pointer is over (-400, -450).
  const below = camera.toPlane(pointer);
  const untilStill = () => {
    for (let frame = 0; frame < 200; frame++) camera.tickZoom();
  };
  camera.turnWheel(120, pointer);
  untilStill();
  expect(camera.zoom).toBe(LEAST_ZOOM);
  for (let notch = 0; notch < 60; notch++) camera.turnWheel(-120, pointer);
  untilStill();
  expect(camera.zoom).toBe(MOST_ZOOM);
  const { x, y } = camera.toPlane(pointer);
  expect(x).toBeCloseTo(below.x);
  expect(y).toBeCloseTo(below.y);
});

test("a drag moves the ground, which then glides on and comes to rest", () => {
  const camera = new GraphCamera();
  camera.zoom = 2;
  camera.pan({ x: 10, y: 0 }, 1000);
  // 10 pixels * 0.4 / zoom 2 makes 2 units, against the movement.
  expect(camera.topLeftPlanePos.x).toBeCloseTo(-2);
  camera.pan({ x: 10, y: 0 }, 1016);
  camera.startGliding(1016);
  const left = camera.topLeftPlanePos.x;
  let now = 1016;
  // The limit on `now` lets an endless glide fail the test instead of hanging it.
  for (; camera.isMoving && now < 10_000; now += 16) camera.tickPanMomentum(now);
  expect(now).toBeLessThan(5000);
  expect(camera.topLeftPlanePos.x).toBeLessThan(left - 1);
});
