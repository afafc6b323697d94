/** A machine in its place. The light is one number: the colour comes later. */
export const MACHINE_CORNERS = `#version 300 es
layout(location = 0) in vec3 place;
layout(location = 1) in vec3 normal;
layout(location = 2) in vec2 surface;
uniform mat4 camera;
uniform vec3 pose;
out vec3 at;
out vec3 facing;
out vec2 skin;

vec3 turn(vec3 v) {
  vec2 yaw = vec2(sin(pose.y), cos(pose.y));
  vec2 pitch = vec2(sin(pose.x), cos(pose.x));
  v = vec3(v.x * yaw.y + v.z * yaw.x, v.y, v.z * yaw.y - v.x * yaw.x);
  return vec3(v.x, v.y * pitch.y - v.z * pitch.x, v.y * pitch.x + v.z * pitch.y);
}

void main() {
  at = turn(place) + vec3(0, pose.z, 0);
  facing = turn(normal);
  skin = surface;
  gl_Position = camera * vec4(at, 1);
}`

/** Light from the sky, a lamp in front on the left, and one behind on the right that draws the outline. */
export const MACHINE_LIGHT = `#version 300 es
precision highp float;
in vec3 at;
in vec3 facing;
in vec2 skin;
out vec4 light;

const vec3 EYE = vec3(2.8, 1.7, 4.5);
const vec3 KEY = normalize(vec3(-3, 5, 4));
const vec3 RIM = vec3(3.5, 1.8, -2.5);

void main() {
  vec3 normal = normalize(facing);
  vec3 eye = normalize(EYE - at);
  vec3 toRim = RIM - at;
  float sky = mix(0.02, 0.3, normal.y * 0.5 + 0.5);
  float key = 0.62 * max(dot(normal, KEY), 0.0);
  float rim = 6.0 * max(dot(normal, normalize(toRim)), 0.0) / dot(toRim, toRim);
  float shine = 0.5 * pow(max(dot(normal, normalize(KEY + eye)), 0.0), 24.0);
  float sum = skin.x * (sky + key + rim) + shine * skin.x + skin.y;
  light = vec4(sum / (0.75 + 0.35 * sum), 0, 0, 1);
}`

/** One triangle over everything. */
export const SCREEN_CORNERS = `#version 300 es
void main() {
  gl_Position = vec4(gl_VertexID == 1 ? 3 : -1, gl_VertexID == 2 ? 3 : -1, 0, 1);
}`

/** Each cell is inked or left open, by its light and its place in a pattern of four by four. */
export const DITHER = `#version 300 es
precision highp float;
uniform sampler2D cells;
uniform int cellSize;
uniform int height;
uniform vec4 ink;
out vec4 color;

const float PATTERN[16] = float[16](
  16., 8., 14., 6.,
  5., 12., 2., 10.,
  13., 4., 15., 7.,
  1., 9., 3., 11.
);

void main() {
  // Images begin at the top, WebGL at the bottom.
  ivec2 cell = ivec2(gl_FragCoord.x, height - 1 - int(gl_FragCoord.y)) / cellSize;
  vec4 found = texelFetch(cells, cell, 0);
  float threshold = PATTERN[(cell.y & 3) * 4 + (cell.x & 3)] / 17.0;
  float inked = found.a * step(threshold, 1.16 * found.r);
  float lift = 0.54 + 0.46 * smoothstep(0.12, 0.92, found.r);
  color = vec4(ink.rgb * lift, inked * ink.a);
}`
