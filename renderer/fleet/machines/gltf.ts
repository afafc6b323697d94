/*
 * Loads machine models and brings each to the same size and place, with a glow on the ground
 * below. Results are kept by location, so callers share one Group, and adding it to a second
 * parent takes it from the first.
 */
import {
  Box3,
  Float32BufferAttribute,
  Group,
  Mesh,
  MeshBasicMaterial,
  MeshStandardMaterial,
  RingGeometry,
  Vector3,
} from 'three'
import { GLTFLoader } from 'three/addons/loaders/GLTFLoader.js'

/** The largest side of every machine. */
const SIZE = 2.55

const loaded = new Map<string, Promise<Group>>()

/** A machine of one size around the origin. What could not be read is read again for the next one who asks. */
export function loadFleetGltf(location: string): Promise<Group> {
  const known = loaded.get(location)
  if (known) return known
  const loading = load(location)
  // Stored before it is done, so that callers who ask meanwhile share one load.
  loaded.set(location, loading)
  loading.catch(() => loaded.delete(location))
  return loading
}

async function load(location: string): Promise<Group> {
  const { scene } = await new GLTFLoader().loadAsync(location)
  const box = new Box3().setFromObject(scene)
  if (box.isEmpty()) throw new Error('There is no shape in it.')
  scene.traverse((part) => {
    if (!(part instanceof Mesh)) return
    for (const material of [part.material].flat()) {
      if (material instanceof MeshStandardMaterial)
        Object.assign(material, { roughness: 0.48, metalness: 0.16 })
    }
  })
  // A largest side of 5.1 gives a scale of 0.5. The lower bound prevents a division by zero when
  // the model is a single point.
  const scale = SIZE / Math.max(...box.getSize(new Vector3()), 0.001)
  // Position applies after scale, so the centre has to be scaled too before it is subtracted.
  const { x, y, z } = box.getCenter(new Vector3()).multiplyScalar(-scale)
  const machine = new Group().add(scene)
  machine.scale.setScalar(scale)
  machine.position.set(x, y, z)
  const pool = poolOfLight()
  pool.position.y = y + box.min.y * scale
  return new Group().add(machine, pool)
}

/** A soft pool of light on the ground under a machine. */
function poolOfLight(): Mesh {
  const radius = 1.6
  const shape = new RingGeometry(0, radius, 12, 3).rotateX(-Math.PI / 2)
  const corners = shape.getAttribute('position')
  const light = Array.from({ length: corners.count }, (_, i) => {
    const share = Math.hypot(corners.getX(i), corners.getZ(i)) / radius
    // 0.42 in the middle, about 0.14 halfway out and 0 at the rim.
    return 0.42 * Math.max(0, 1 - share) ** 1.6
  })
  shape.setAttribute(
    'color',
    new Float32BufferAttribute(
      light.flatMap((one) => [one, one, one]),
      3,
    ),
  )
  return new Mesh(shape, new MeshBasicMaterial({ vertexColors: true }))
}
