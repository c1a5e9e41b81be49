void main() {
  outColor = vec4(backdrop(pixel() / uCanvasSize), 1.0);
}
