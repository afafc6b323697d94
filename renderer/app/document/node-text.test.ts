import { expect, test } from 'vitest'
import { completeAddress } from './node-text.ts'

test.each([
  ['shop.example.com/cart?day=1', 'https://shop.example.com/cart?day=1'],
  ['shop.example.com:8443', 'https://shop.example.com:8443'],
  ['bücher.example', 'https://bücher.example'],
  ['localhost:3000/app', 'http://localhost:3000/app'],
  ['192.168.1.7', 'http://192.168.1.7'],
  ['http://shop.example.com', 'http://shop.example.com'],
  ['mailto:ada@example.com', 'mailto:ada@example.com'],
  ['ada@example.com', 'ada@example.com'],
  ['the orders of today', 'the orders of today'],
  ['orders', 'orders'],
])('the address "%s" is stored as "%s"', (typed, stored) => expect(completeAddress(typed)).toBe(stored))
