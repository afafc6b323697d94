import { Ban, CircleParking, TriangleAlert } from 'lucide-react'
import { FLAG_HUES } from '../../cards/node-look.ts'

/** In the order in which they are always offered. */
export const FLAG_META = [
  { flag: 'blocker', tone: FLAG_HUES.blocker, Icon: Ban },
  { flag: 'attention', tone: FLAG_HUES.attention, Icon: TriangleAlert },
  { flag: 'parked', tone: FLAG_HUES.parked, Icon: CircleParking },
] as const
